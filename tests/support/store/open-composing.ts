// Opens the mail screen while a message is being written. A text replaces the editor.

import type { AiWriteParkedState } from '#renderer/compose/ai-write/park-store.ts'
import type { Departure } from '#renderer/compose/composer-context.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { copyFromDraft } from '#shared/mail/draft-files.ts'
import type { ComposeAttachmentRef, ComposeDraftSnapshot } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { composeData } from '../compose-data.ts'
import { waitFor } from '../wait-for.ts'
import { openWorkspace } from './open-workspace.ts'
import { parkedAssistant } from './parked-assistant.ts'

/** The content of a composer, and its uploads. */
type Writing = {
  content: Partial<ComposeDraftSnapshot>
  uploads: PromiseWithResolvers<readonly ComposeAttachmentRef[]> | null
  uploading: readonly ComposeAttachmentRef[]
  /** The state of the writing assistant's open panel. */
  assistant?: AiWriteParkedState
}

/** Opens the screen. Messages are named by their subjects, and sent from the Gmail account. */
export const openComposing = async () => {
  const opened = await openWorkspace()
  const { workspace, gmail, store, settle, sync, main } = opened
  await settle()
  const { state } = workspace
  /** The content of the composer that was mounted last. The others keep theirs. */
  let written: Writing = { content: {}, uploads: null, uploading: [] }
  let departure = Promise.resolve<Departure | null>(null)

  const mount = (): void => {
    const { session } = state
    const own: Writing = { content: {}, uploads: null, uploading: [] }
    written = own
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
        ...own.content,
      }),
      insertTemplate: () => null,
      templateSnapshot: () => ({ subject: '', bodyHtml: '', hasUnsavedImages: false }),
      applyReconciledAttachments: () => {},
      waitForUploads: () => own.uploads?.promise ?? null,
      listOwnUploads: () => own.uploading,
      async expectFiles(files, arrival) {
        const ids = new Set(files.map(({ clientId }) => clientId))
        const replaceExpected = (by: readonly ComposeAttachmentRef[]) => {
          const others = (own.content.attachments ?? []).filter(({ clientId }) => !ids.has(clientId))
          own.content = { ...own.content, attachments: [...others, ...by] }
        }
        replaceExpected(files)
        replaceExpected(await arrival)
      },
      addUploadedFiles() {},
      copyFilesFromDraft(emailId) {
        const attachments = own.content.attachments?.map(file => copyFromDraft(file, emailId))
        own.content = { ...own.content, ...(attachments && { attachments }) }
      },
      flushPendingForClose: () => {},
      confirmDiscard: async () => true,
      captureAiWriteState: () => own.assistant ?? null,
      waitForSendEnd: () => departure,
      isMaybeScheduled: () => false,
      findLateSchedule: () => null,
      isSendUnderReview: false,
      sendCheckBusy: false,
      findFocusedPlace: () => 'elsewhere',
      async send() {
        state.composerSending = true
        const { accountId } = gmail
        const [emailId, draftId] = [state.composerEmailId, state.composerDraftId]
        const message = composeData({ accountId, ...own.content, emailId, draftId })
        departure = useMail()
          .send(message)
          .then(
            sent => ({ kind: 'sent', message: { ...sent, subject: message.subject, accountId } }) as const,
            () => null,
          )
        const left = await departure
        if (!session || state.session !== session) return
        if (left?.kind === 'sent') workspace.onComposerSent(left.message)
        state.composerSending = false
      },
    }
  }

  return {
    ...opened,

    /** Delivers a message, and returns its row in the inbox. */
    async receive(subject: string): Promise<EmailRow> {
      gmail.deliver({ subject, from: { name: 'Ada', address: 'ada@post.example' } })
      await sync(gmail, gmail.folderId('inbox'))
      return waitFor('the row', () => store.emails.find(row => row.subject === subject))
    },

    async compose(...request: Parameters<typeof workspace.openComposer>): Promise<void> {
      await workspace.openComposer(...request)
      mount()
    },
    write(subject: string, more: Partial<ComposeDraftSnapshot> = {}): void {
      written.content = { ...written.content, ...more, subject }
    },
    /** Opens the assistant's panel with a text that the user has typed. */
    openAssistant(prompt: string): void {
      written.assistant = parkedAssistant(prompt)
    },
    /** Starts an upload, and returns a function that ends it. */
    upload(file: ComposeAttachmentRef): () => void {
      const own = written
      own.uploads = Promise.withResolvers()
      own.uploading = [{ ...file, status: 'uploading' }]
      return () => {
        own.content = { ...own.content, attachments: [...(own.content.attachments ?? []), file] }
        own.uploads?.resolve([file])
        own.uploads = null
        own.uploading = []
      }
    },
    /** Mounts another composer for the session on screen, such as that of a reopened draft. */
    mount,
    send: (): Promise<void> | undefined => workspace.composerRef?.send(),

    /** Waits until the queue has nothing to do, and for changes that are still on their way from the window to it. */
    untilQueueRests: () =>
      waitFor('the queue to rest', async () => {
        if (!main.isIdle()) return false
        const changes = await useMail().opsListOutbox()
        return main.isIdle() && changes.every(({ status }) => status === 'confirmed' || status === 'dead')
      }),
    onServer: (key: 'drafts' | 'sent' | 'inbox'): readonly string[] =>
      gmail.messages
        .filter(({ folderIds }) => folderIds.includes(gmail.folderId(key)))
        .map(({ subject }) => subject),
  }
}
