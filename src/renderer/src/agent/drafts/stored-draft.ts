// The draft that an earlier card of the file has saved in the mailbox.

import { forwardedNameOf } from '#renderer/compose/file-identity.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import { isShownInDraft } from '#renderer/mail/thread-files.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { DraftCardContext } from './card-context.ts'
import { digestText, type VedovudDraftBinding, writeVedovudDraftBinding } from './draft-binding.ts'
import type { createRealDraft } from './real-draft.ts'

/** The second one: only this device had the draft, and it is no longer here. */
const GONE_CODES: readonly (string | undefined)[] = ['email-gone', 'draft-not-synced']

export const createStoredDraft = (card: DraftCardContext<typeof createRealDraft>) => {
  const { inputs, scope, parsed, state, mail, actions } = card
  let verification: Promise<void> | null = null

  /** Whether this mailbox holds the draft that an earlier card has saved. */
  const isStoredIn = ({ id, platform }: Account): boolean =>
    id === state.storedDraft?.accountId && platform === state.storedDraft.platform

  /** From the server, or as it waits here. Null when it is gone. Rejects when nobody can tell. */
  const readStoredDraft = async ({
    accountId,
    messageId,
    draftId,
  }: VedovudDraftBinding): Promise<EmailRow | null> => {
    const query = { emailId: messageId ?? '', accountId, folderWellKnownName: 'drafts' }
    try {
      // What was written in Drafts without a connection is on no server.
      const waiting = await mail.getPendingDraft(query.emailId).catch(() => null)
      if (waiting) return await mail.readEmail({ ...query, cacheOnly: true })
      return await mail.readEmail({ ...query, draftId: draftId ?? undefined, forceRemote: true })
    } catch (error) {
      if (error instanceof MailIpcError && GONE_CODES.includes(error.code)) return null
      throw new Error(messageOf(error) || 'Could not verify saved draft', { cause: error })
    }
  }

  /** Whether it has files that the card has never shown. */
  const holdsMore = ({ attachments, htmlBody }: EmailRow): boolean => {
    const shown = [
      ...(state.originMail?.attachments ?? []),
      ...(card.composer.value?.snapshot().attachments ?? []),
    ]
    // The project's text can still name a file that the user has taken out since.
    const listed = [parsed, card.parse(inputs.content)].flatMap(text => text?.attachments ?? [])
    const names = [...shown.map(forwardedNameOf), ...listed.map(({ name }) => name)]
    return (attachments ?? []).some(file => !isShownInDraft(file, htmlBody) && !names.includes(file.filename))
  }

  /** Whether the card goes on with it. */
  const isSameDraft = (draft: EmailRow, stored: VedovudDraftBinding): boolean => {
    const isNew = actions.noticeWords(draft)
    // When the user has gone on in Drafts, neither that nor a newer text of the file may replace the other.
    const isFileKnown = !card.isUnsavedText && stored.textDigest === digestText(inputs.content)
    if (state.ready || !isFileKnown)
      return !isNew && !stored.isUnseen && !(state.isOwnText && holdsMore(draft))
    // The file cannot name what was attached there, and the next save would take it away.
    if (isNew || draft.attachments?.length)
      card.showMailboxDraft({ ...draft, accountId: stored.accountId }, isNew)
    return true
  }

  const restoreStoredDraft = async (): Promise<void> => {
    const { storedDraft: stored } = state
    if (!stored?.messageId || !state.accounts.some(isStoredIn)) return
    const draft = await readStoredDraft(stored)
    const { accountId, draftId, messageId, hasLeft = false } = stored
    state.hasLeftDrafts = hasLeft
    if (draft?.isDraft && (draft.accountId ?? accountId) === accountId && isSameDraft(draft, stored))
      actions.draftPersistence.restore({
        ...stored,
        draftId: draft.draftId || draftId,
        messageId: draft.id || messageId,
      })
    else if (!actions.draftPersistence.identity()) {
      state.hasLeftDrafts ||= !draft?.isDraft
      // Until it is saved anew, each card of the file finds out that it has left.
      if (draft?.isDraft) writeVedovudDraftBinding(scope, null)
    }
  }

  /** Before anything is done with that draft: it may be gone. Rejects when that cannot be found out. */
  const verifyIdentity = async (): Promise<void> => {
    // Without mailboxes it cannot be looked for.
    if (state.accounts.length === 0) return
    verification ??= restoreStoredDraft()
    try {
      await verification
    } catch (error) {
      verification = null
      throw error
    }
  }

  return { isStoredIn, readStoredDraft, verifyIdentity }
}
