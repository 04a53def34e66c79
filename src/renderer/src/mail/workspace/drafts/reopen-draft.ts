// Opens a draft in the composer, with the last written text: the server may not have it yet.

import { accountOwnsDraftFrom } from '#renderer/compose/from-identities.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { emailDomain } from '#shared/mail/addresses.ts'
import { findFolderById } from '#shared/mail/folder-tree.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { ComposeAttachmentRef, PendingDraft } from '#shared/types/compose.ts'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'
import { isEmailGoneError } from '../../mail-error.ts'
import { showLoadFailure } from '../load-failure.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createComposerSession } from './composer-session.ts'
import type { createComposerSlot } from './composer-slot.ts'
import type { ComposerSlotState } from './draft-session.ts'
import type { createWriterPanelParking } from './writer-panel-parking.ts'

type Context = WorkspaceContext<
  typeof createComposerSession | typeof createWriterPanelParking | typeof createComposerSlot
>

/** The draft that is being opened. Its ids are updated while it is read: the server can assign new ones meanwhile. */
type Opening = { emailId: string; draftId: string | null }

type Focus = Pick<ComposerSlotState, 'focusRecipients' | 'focusedPlace'>

type StoredDraft = Readonly<{ content: EmailRow; saveHasFailed: boolean }>

export const createReopenDraft = (context: Context) => {
  const { store, state, mail, composerRef, actions, log, findAccount } = context
  let opening: Opening | null = null
  let focusRecipientsOf: string | null = null

  mail.onDraftIdRewired(({ oldId, newId, draftId }) => {
    if (opening?.emailId === oldId) Object.assign(opening, { emailId: newId, draftId: draftId || null })
  })

  const startComposer = ({ content, saveHasFailed }: StoredDraft, focus: Focus): void => {
    const session = actions.startSession('draft', content)
    session.forceSaveOnce = saveHasFailed
    state.composer = {
      id: session.id,
      mode: 'draft',
      originMail: content,
      aiWriteRestore: actions.takeParkedAiWrite(session),
      ...focus,
    }
  }

  const showComposer = (draft: StoredDraft, focus: Focus): void => {
    const { content } = draft
    // The list may still show an earlier id.
    if (content.id !== store.selectedEmailId) store.markSelectedById(content.id, content.threadId)
    if (content.id === state.session?.emailId) return
    // Saved only now, because the user could write in the open composer until the draft was read.
    actions.stashComposer()
    startComposer(draft, focus)
  }

  return {
    async openDraftForEditing(row: EmailRow, { yieldsFocus = false } = {}): Promise<void> {
      const focusRecipients = focusRecipientsOf === row.id
      focusRecipientsOf = null
      const account = findAccount(row.accountId)
      if (!account) {
        const reason = row.accountId ? 'account_not_registered' : 'row_missing_account_id'
        log.warn(
          `[MailWorkspace] openDraftForEditing aborted reason:${reason} email_id:${row.id} account_id:${row.accountId}`,
        )
        store.detailLoading = false
        return
      }

      const ownOpening: Opening = { emailId: row.id, draftId: row.draftId ?? null }
      opening = ownOpening
      // The user may choose another message, a new one or another folder while the draft is read.
      const isCurrent = () => opening === ownOpening && store.selectedEmailId === ownOpening.emailId
      store.detail = null
      store.thread = null
      try {
        const stored = await readDraft(context, row, account)
        if (!isCurrent()) return
        if (stored) {
          const focusedPlace = yieldsFocus && isFocusTaken() ? 'elsewhere' : undefined
          showComposer(replaceOutdatedIds(stored, row, ownOpening), { focusRecipients, focusedPlace })
        } else {
          actions.stashComposer()
          await store.openReadingEmail(row)
        }
      } catch (error) {
        if (isCurrent()) reportFailure(context, ownOpening.emailId, error)
      } finally {
        if (isCurrent()) store.detailLoading = false
        if (opening === ownOpening) opening = null
      }
    },

    /**
     * Replaces the open composer by one with the newer text of the draft. Happens in one step, so that every key
     * press reaches a composer.
     */
    async showChangedDraft(row: EmailRow, isAtRest: () => boolean): Promise<void> {
      const account = findAccount(row.accountId)
      const content = account && (await readStoredDraft(context, row, account).catch(() => null))
      if (!content || !isAtRest()) return
      const focusedPlace = composerRef.value?.findFocusedPlace()
      actions.parkAiWrite()
      actions.emptyComposer()
      startComposer({ content, saveHasFailed: false }, { focusRecipients: false, focusedPlace })
    },

    /** Puts the focus into the recipients when this draft is opened next. */
    focusRecipientsOnOpen(emailId: string): void {
      focusRecipientsOf = emailId
    },
  }
}

/** Whether the focus is needed elsewhere. Not on the line of the draft, where the click has left it. */
const isFocusTaken = (): boolean => !document.activeElement?.matches('body, .mail-row[aria-selected="true"]')

/** Replaces an outdated id: the push with the new one can come before the answer, or after it. */
const replaceOutdatedIds = (
  stored: StoredDraft,
  row: EmailRow,
  { emailId, draftId }: Opening,
): StoredDraft =>
  stored.content.id === row.id
    ? {
        ...stored,
        content: { ...stored.content, id: emailId, draftId: draftId ?? stored.content.draftId ?? null },
      }
    : stored

/** Reads a draft. Null for somebody else's, such as one that was forwarded as a file: that opens for reading only. */
const readDraft = async (
  context: WorkspaceContext,
  row: EmailRow,
  account: Account,
): Promise<StoredDraft | null> => {
  const pending = await context.mail.getPendingDraft(row.id)
  if (pending) {
    const attachments = await readPendingFiles(context, row, pending)
    return {
      content: { ...emailFromPending(row, pending), attachments },
      // A message that could not be sent waits in the outbox until it is edited, and opening it is no edit.
      saveHasFailed: pending.failedAt !== null && row.draftState !== 'send_failed',
    }
  }
  if (!(await isOwnDraft(context, row, account))) return null
  return { content: await readStoredDraft(context, row, account), saveHasFailed: false }
}

const isOwnDraft = async (
  { mail, log }: WorkspaceContext,
  row: EmailRow,
  account: Account,
): Promise<boolean> => {
  if (accountOwnsDraftFrom(account, row.from)) return true
  const { id: emailId, accountId } = row
  const isInDrafts = await mail.isEmailInOwnDrafts({ emailId, accountId }).catch(() => false)
  const { track } = useTracking()
  const { platform } = account
  if (isInDrafts) {
    log.info(
      `[MailWorkspace] openDraftForEditing rescued reason:own_drafts_folder email_id:${emailId} account_id:${accountId}`,
    )
    track('mail_draft_open_alien_from_allowed', { reason: 'own_drafts_folder', platform })
    return true
  }
  log.info(
    `[MailWorkspace] openDraftForEditing rerouted reason:alien_from email_id:${emailId} account_id:${accountId}`,
  )
  const domain = emailDomain(row.from)
  track('mail_draft_open_rerouted', {
    reason: 'alien_from',
    platform,
    from_domain_matches_account: domain !== '' && domain === emailDomain(account.email),
  })
  return false
}

/** Reads the stored draft. The cached one may lack the ids of its files, without which a save would lose them. */
const readStoredDraft = async (
  { mail, log }: WorkspaceContext,
  row: EmailRow,
  account: Account,
): Promise<EmailRow> => {
  const query = {
    emailId: row.id,
    accountId: row.accountId,
    folderId: row.folderId,
    folderWellKnownName: findFolderById(account, row.folderId)?.wellKnownName?.toLowerCase(),
  }
  const draft = await mail.readEmail(query)
  const files = draft.attachments ?? []
  const areFilesKnown =
    files.length > 0
      ? files.every(({ id, storageUrl }) => id || storageUrl)
      : !(row.hasAttachments || draft.hasAttachments)
  if (areFilesKnown) return draft
  return mail.readEmail({ ...query, forceRemote: true }).catch(error => {
    log.warn(`[MailWorkspace] openDraftForEditing attachment-id resolve failed reason:${messageOf(error)}`)
    return draft
  })
}

/** Builds the message from the last queued save. Its references keep a reply in its group conversation. */
const emailFromPending = (row: EmailRow, { emailId, payload }: PendingDraft): EmailRow => ({
  ...row,
  id: emailId,
  threadId: payload.threadId ?? row.threadId,
  conversationId: payload.conversationId ?? row.conversationId ?? null,
  // Not that of the row, which may be an earlier save, from before a recipient was added.
  groupId: payload.groupId,
  inReplyTo: payload.inReplyTo ?? row.inReplyTo ?? null,
  references: payload.references ?? row.references ?? null,
  replyToMessageId: payload.replyToMessageId ?? row.replyToMessageId ?? null,
  from: payload.fromAddress || row.from,
  to: payload.to,
  cc: payload.cc,
  bcc: payload.bcc,
  subject: payload.subject,
  htmlBody: payload.contentType === 'html' ? payload.body : null,
  textBody: payload.contentType === 'plain' ? payload.body : null,
})

/** The files of the draft. A save without a list of files has not changed them. */
const readPendingFiles = async (
  { mail }: WorkspaceContext,
  { id: emailId, accountId, attachments = [] }: EmailRow,
  { payload }: PendingDraft,
): Promise<readonly EmailAttachment[]> => {
  if (payload.attachments) return payload.attachments.map(storedFileOf)
  const cached = await mail
    .readEmail({ emailId, accountId, cacheOnly: true, skipSilentRefresh: true })
    .catch(() => null)
  return cached?.attachments ?? attachments
}

const storedFileOf = ({ isInline, id, contentId, ...file }: ComposeAttachmentRef): EmailAttachment => ({
  ...file,
  id: id ?? '',
  contentId: contentId ?? null,
  isInlineFromApi: isInline === true,
})

const reportFailure = (context: WorkspaceContext, emailId: string, error: unknown): void => {
  const { store, log } = context
  if (isEmailGoneError(error)) {
    store.handleEmailGone(emailId, 'removed')
    return
  }
  log.error(`[MailWorkspace] open email failed email_id:${emailId} reason:${messageOf(error)}`)
  showLoadFailure(context)
}
