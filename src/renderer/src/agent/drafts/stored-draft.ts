// Finds the draft that an earlier card of the file has saved in the mailbox.

import { forwardedNameOf } from '#renderer/compose/file-identity.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import { isShownInDraft } from '#renderer/mail/thread-files.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { DraftCardContext } from './card-context.ts'
import { digestText, type VedovudDraftBinding, writeVedovudDraftBinding } from './draft-binding.ts'
import type { createRealDraft } from './real-draft.ts'

/** "draft-not-synced": the draft existed only on this device, and is no longer here. */
const GONE_CODES: readonly (string | undefined)[] = ['email-gone', 'draft-not-synced']

export const createStoredDraft = (card: DraftCardContext<typeof createRealDraft>) => {
  const { inputs, scope, parsed, state, mail, actions } = card
  let verification: Promise<void> | null = null

  /** Whether this account contains the draft that an earlier card has saved. */
  const isStoredIn = ({ id, platform }: Account): boolean =>
    id === state.storedDraft?.accountId && platform === state.storedDraft.platform

  /**
   * Reads the draft from the server, or from this device if it is not uploaded yet. Returns null when it is gone, and rejects
   * when that cannot be determined.
   */
  const readStoredDraft = async ({
    accountId,
    messageId,
    draftId,
  }: VedovudDraftBinding): Promise<EmailRow | null> => {
    const query = { emailId: messageId ?? '', accountId, folderWellKnownName: 'drafts' }
    try {
      // A draft that was edited offline is not on the server yet.
      const waiting = await mail.getPendingDraft(query.emailId).catch(() => null)
      if (waiting) return await mail.readEmail({ ...query, cacheOnly: true })
      return await mail.readEmail({ ...query, draftId: draftId ?? undefined, forceRemote: true })
    } catch (error) {
      if (error instanceof MailIpcError && GONE_CODES.includes(error.code)) return null
      throw new Error(messageOf(error) || 'Could not verify saved draft', { cause: error })
    }
  }

  /** Whether the draft has files that the card has never shown. */
  const hasUnknownFiles = ({ attachments, htmlBody }: EmailRow): boolean => {
    const shown = [
      ...(state.originMail?.attachments ?? []),
      ...(card.composer.value?.snapshot().attachments ?? []),
    ]
    // The project's text can still list a file that the user has removed.
    const listed = [parsed, card.parse(inputs.content)].flatMap(text => text?.attachments ?? [])
    const names = [...shown.map(forwardedNameOf), ...listed.map(({ name }) => name)]
    return (attachments ?? []).some(file => !isShownInDraft(file, htmlBody) && !names.includes(file.filename))
  }

  /** Whether the card continues with this draft. */
  const isSameDraft = (draft: EmailRow, stored: VedovudDraftBinding): boolean => {
    const isNew = actions.rememberText(draft)
    // The user may have edited the draft in Drafts while the file got a newer text. Then neither may replace the other.
    const isFileKnown = !card.isUnsavedText && stored.textDigest === digestText(inputs.content)
    if (state.ready || !isFileKnown)
      return !isNew && !stored.isUnseen && !(state.isOwnText && hasUnknownFiles(draft))
    // The file does not list what was attached in Drafts, so the next save would remove it.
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
      // Until a new draft is saved, each card of the file has to find out again that this one was sent.
      if (draft?.isDraft) writeVedovudDraftBinding(scope, null)
    }
  }

  /** Called before anything is done with the draft, because it may be gone. Rejects when that cannot be determined. */
  const verifyIdentity = async (): Promise<void> => {
    // Without accounts, there is nowhere to look.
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
