// Opens the composer for requests of other screens, of other windows and of the lists in this one.

import { watch } from 'vue'
import { acquireShortcutSuspension } from '#renderer/core/keymap/suspension.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { plainToHtml } from '#shared/mail/plain-html.ts'
import { splitAddressList } from '#shared/mail/recipients.ts'
import { listOf, messageOf, textOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { MailtoFill } from '#shared/types/window-start.ts'
import { findGroupReadParams } from '../../group-read.ts'
import { LOAD_FAILED } from '../load-failure.ts'
import type { createOpenEmail } from '../open-email.ts'
import type { ReplyRequest, WorkspaceContext } from '../workspace-context.ts'
import type { createComposerSlot } from './composer-slot.ts'
import type { createReopenDraft } from './reopen-draft.ts'

type Context = WorkspaceContext<typeof createReopenDraft | typeof createComposerSlot | typeof createOpenEmail>
type DraftRequest = NonNullable<Context['store']['pendingEditDraft']>

/** Splits the recipients of a link: many pages encode all of them as one, with the commas between them. */
const splitRecipients = (recipient: string): readonly string[] => {
  const people = splitAddressList(recipient)
  return people.length > 0 ? people : [recipient]
}

export const createComposeRequests = ({ store, state, mail, showMail, actions, log }: Context) => {
  const user = useUserScope()

  const editDraft = async ({ emailId, accountId }: DraftRequest): Promise<void> => {
    actions.focusRecipientsOnOpen(emailId)
    const isSameUser = user.fence()
    const tellFailure = user.prepareFailure()
    try {
      const draft = await mail.readEmail({ emailId, accountId, cacheOnly: true, skipSilentRefresh: true })
      if (isSameUser()) await actions.selectEmail(draft, { source: 'deep_link' })
    } catch (error) {
      log.error(`[MailWorkspace] edit draft failed email_id:${emailId} reason:${messageOf(error)}`)
      tellFailure(LOAD_FAILED)
    }
  }

  /** Reads the message to reply to. A reply to a message of a group mailbox goes to the group. */
  const readOrigin = async ({ emailId, accountId, folderId }: ReplyRequest): Promise<EmailRow> => {
    const group = await findGroupReadParams(mail, { emailId, accountId, folderId })
    if (!group) return (await mail.openEmail({ emailId, accountId, conversationView: false })).email
    const email = await mail.readEmail({ emailId, accountId, folderId, ...group })
    return { ...email, groupId: group.groupId }
  }

  /** Opens the message before the composer, so that its text can be quoted. */
  const openToAnswer = async (mode: ReplyRequest['mode'], row: EmailRow): Promise<void> => {
    const opening = actions.selectEmail(row, { source: 'row_click' })
    // Keys that are typed meanwhile belong to the reply, and must not archive the message.
    const endSuspension = acquireShortcutSuspension()
    state.isAnswerDue = true
    const endWait = (): void => {
      state.isAnswerDue = false
      endSuspension()
    }
    // If the user opens another message, the keys belong to that one.
    const stopWatching = watch(() => store.selectedEmailId, endWait)
    try {
      await opening
      // Give up when the user has opened another message, or this one is gone.
      if (store.selectedEmailId !== row.id) return
      // Without its text nothing would be forwarded. The reading pane says why, and offers to try again.
      if (mode === 'forward' && store.detailError) return
      await answerFromMenu(mode, row)
    } finally {
      stopWatching()
      endWait()
    }
  }

  const answerFromMenu = (mode: ReplyRequest['mode'], row: EmailRow): Promise<void> => {
    const origin = store.detail?.id === row.id ? store.detail : row
    return actions.openComposer(mode, { origin, source: 'context_menu' })
  }

  watch(
    () => store.pendingCompose,
    request => {
      if (!request) return
      store.pendingCompose = null
      showMail()
      const { prefillTo, alsoTo = [], cc, subject, body, accountId } = request
      void actions.openComposer('new', {
        prefillTo: [...prefillTo.flatMap(splitRecipients), ...alsoTo].filter(Boolean),
        ...(cc && { prefillCc: cc }),
        ...(accountId && { accountId }),
        ...(subject && { prefillSubject: subject }),
        ...(body && { prefillBody: plainToHtml(body) }),
      })
    },
    { immediate: true },
  )
  watch(
    () => store.pendingReply,
    request => {
      if (!request) return
      store.pendingReply = null
      showMail()
      void actions.openComposer(request.mode, { origin: request.origin })
    },
    { immediate: true },
  )
  watch(
    () => store.pendingEditDraft,
    request => {
      if (!request) return
      store.pendingEditDraft = null
      void editDraft(request)
    },
    { immediate: true },
  )

  return {
    requestComposeTo(address: string, { alsoTo, cc, subject, body, accountId }: MailtoFill = {}): void {
      store.pendingCompose = { mode: 'new', prefillTo: [address], alsoTo, cc, subject, body, accountId }
    },

    composeEventReply({ to, subject, body, accountId }: Readonly<Record<string, unknown>>): void {
      showMail()
      void actions.openComposer('new', {
        accountId: textOf(accountId),
        prefillTo: Array.isArray(to) ? listOf(to).map(textOf) : [textOf(to)].filter(Boolean),
        prefillSubject: textOf(subject),
        prefillBody: textOf(body),
      })
    },

    async replyFromDetachedWindow(request: ReplyRequest): Promise<void> {
      const { emailId, mode } = request
      showMail()
      const isSameUser = user.fence()
      const tellFailure = user.prepareFailure()
      try {
        const origin = await readOrigin(request)
        if (isSameUser()) store.pendingReply = { mode, origin }
      } catch (error) {
        log.error(`[MailWorkspace] replyToEmail relay failed email_id:${emailId} reason:${messageOf(error)}`)
        tellFailure(LOAD_FAILED)
      }
    },

    onRowContextCompose: (mode: ReplyRequest['mode'], row: EmailRow): Promise<void> =>
      store.detail?.id === row.id ? answerFromMenu(mode, row) : openToAnswer(mode, row),
  }
}
