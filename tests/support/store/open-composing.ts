// The mail screen with a message that is being written. In place of the editor stands its text.

import type { Departure } from '#renderer/compose/composer-context.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { ComposeDraftSnapshot } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { composeData } from '../compose-data.ts'
import { waitFor } from '../wait-for.ts'
import { openWorkspace } from './open-workspace.ts'

/** Messages are told apart by their subjects. The Gmail account sends. */
export const openComposing = async () => {
  const opened = await openWorkspace()
  const { workspace, gmail, store, settle, sync } = opened
  await settle()
  const { state } = workspace
  let written: Partial<ComposeDraftSnapshot> = {}
  let departure = Promise.resolve<Departure | null>(null)

  const hasMounted = (isMounted: () => boolean): void => {
    workspace.composerRef = {
      snapshot: () => ({
        mode: state.composer?.mode ?? 'new',
        accountId: gmail.accountId,
        selfAddrs: [],
        to: [],
        cc: [],
        bcc: [],
        subject: '',
        body: '',
        originMessageId: null,
        ...written,
      }),
      insertTemplate: () => null,
      templateSnapshot: () => ({ subject: '', bodyHtml: '', hasUnsavedImages: false }),
      applyReconciledAttachments: () => {},
      flushPendingForClose: () => {},
      untilSendEnds: () => departure,
      async send() {
        state.composerSending = true
        const { accountId } = gmail
        const [emailId, draftId] = [state.composerEmailId, state.composerDraftId]
        const message = composeData({ accountId, ...written, emailId, draftId })
        departure = useMail()
          .send(message)
          .then(
            sent => ({ kind: 'sent', message: { ...sent, subject: message.subject, accountId } }) as const,
            () => null,
          )
        const left = await departure
        if (!isMounted()) return
        if (left?.kind === 'sent') workspace.onComposerSent(left.message)
        state.composerSending = false
      },
    }
  }

  return {
    ...opened,

    /** A message that can be answered, as the inbox lists it. */
    async receive(subject: string): Promise<EmailRow> {
      gmail.deliver({ subject, from: { name: 'Ada', address: 'ada@post.example' } })
      await sync(gmail, gmail.folderId('inbox'))
      return waitFor('the row', () => store.emails.find(row => row.subject === subject))
    },

    async compose(...request: Parameters<typeof workspace.openComposer>): Promise<void> {
      written = {}
      await workspace.openComposer(...request)
      const { session } = state
      hasMounted(() => session !== null && state.session === session)
    },
    write(subject: string, more: Partial<ComposeDraftSnapshot> = {}): void {
      written = { ...written, ...more, subject }
    },
    send: (): Promise<void> | undefined => workspace.composerRef?.send(),

    untilQueueRests: () =>
      waitFor('the queue to rest', async () =>
        (await useMail().opsListOutbox()).every(({ status }) => status === 'confirmed' || status === 'dead'),
      ),
    onServer: (key: 'drafts' | 'sent' | 'inbox'): readonly string[] =>
      gmail.messages
        .filter(({ folderIds }) => folderIds.includes(gmail.folderId(key)))
        .map(({ subject }) => subject),
  }
}
