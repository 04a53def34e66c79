// Reads the unsaved content of the open composer. Null when there is none.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { Account } from '#shared/types/account.ts'
import { isDeleting } from '../../draft-coordination.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import {
  buildDraftPayload,
  contentEqualsBaseline,
  contentIsUnedited,
  toDraftContent,
} from './draft-content.ts'
import type { DraftSession, OpenDraft, UnsavedDraft } from './draft-session.ts'

type Context = Pick<WorkspaceContext, 'store' | 'state' | 'findAccount'>

export const isSaveRunning = ({ firstSavePromise, updateInFlight }: DraftSession): boolean =>
  firstSavePromise !== null || updateInFlight

export const readUnsavedDraft = ({ findAccount }: Context, open: OpenDraft | null): UnsavedDraft | null => {
  if (!open || open.session.discarding) return null
  const { session, slot, composer } = open
  if (session.emailId && isDeleting(session.emailId)) return null
  const snapshot = composer.snapshot()
  const account = findAccount(snapshot.accountId)
  const isSaved = session.emailId !== null || session.firstSavePromise !== null
  // A draft cannot move to another account: that one gets a new session.
  if (!account || (isSaved && session.senderAccountId && session.senderAccountId !== account.id)) return null
  session.senderAccountId = account.id
  session.senderAccountEmail = account.email
  session.sharedOwnerEmail = account.isShared ? account.sharedOwnerEmail : undefined

  const content = toDraftContent(snapshot)
  const isForced = session.forceSaveOnce
  session.forceSaveOnce = false
  const isUnchanged = () => {
    if (session.mode === 'draft' && !session.baselineReady) return true
    if (!isSaved) return contentIsUnedited(content, session, slot, snapshot.selfAddrs, account)
    // A running save may contain text that the user has reverted since.
    return !isSaveRunning(session) && contentEqualsBaseline(content, session.baseline)
  }
  if (!isForced && isUnchanged()) return null
  return { session, content, payload: buildDraftPayload(account.id, content, session) }
}

/** Reads the unsaved text of a draft whose account was removed on another device, as a draft of another account. */
export const readOrphanedDraft = (
  { store, state, findAccount }: Context,
  open: OpenDraft | null,
): UnsavedDraft | null => {
  if (!open || open.session.discarding || findAccount(open.session.senderAccountId)) return null
  const { session: lost, slot, composer } = open
  const snapshot = composer.snapshot()
  // No shared accounts: others can read them.
  const ownAccounts = store.accounts.filter(({ isShared }) => !isShared)
  const successorAccount = findAccount(lost.successor?.senderAccountId)
  const account =
    successorAccount ??
    ownAccounts.find(({ email }) => sameEmail(email, lost.sharedOwnerEmail)) ??
    ownAccounts.find(({ id }) => id === store.activeAccountId) ??
    ownAccounts.find(({ isDefault }) => isDefault) ??
    ownAccounts[0]
  if (!snapshot.accountId || findAccount(snapshot.accountId) || !account) return null
  const written = toDraftContent(snapshot)
  // Files of a message in the removed account can no longer be read.
  const attachments = written.attachments?.filter(({ storageUrl }) => storageUrl)
  const content = { ...written, fromAddress: undefined, attachments }
  const session = (successorAccount && lost.successor) || createOrphanSession(lost, account)
  const isUnchanged = () => {
    if (isSaveRunning(session)) return false
    if (session.emailId) return contentEqualsBaseline(content, session.baseline)
    if (!lost.emailId) return contentIsUnedited(written, lost, slot, snapshot.selfAddrs)
    // The cache is cleared with the account. An IMAP server never had the draft, and a shared mailbox is out of
    // reach.
    const isWithinReach =
      state.composerSaveStatus === 'saved' && !isImapAccountId(snapshot.accountId) && !lost.sharedOwnerEmail
    return isWithinReach && contentEqualsBaseline(written, lost.baseline)
  }
  if (isUnchanged()) return null
  const isNew = !session.emailId && !session.firstSavePromise
  lost.successor = session
  return {
    session,
    content,
    payload: buildDraftPayload(account.id, content, session),
    ...(isNew && { lostAccountId: snapshot.accountId, lostEmailId: lost.emailId }),
  }
}

/** Clears all ids, which are valid only in the removed account. */
const createOrphanSession = (session: DraftSession, { id, email }: Account): DraftSession => ({
  ...session,
  mode: 'new',
  originMail: null,
  replyToMessageId: null,
  forwardFromMessageId: null,
  emailId: null,
  draftId: null,
  firstSavePromise: null,
  senderAccountId: id,
  senderAccountEmail: email,
})
