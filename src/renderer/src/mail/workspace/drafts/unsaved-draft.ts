// What the open composer holds beyond its draft, read at one moment. Null when that is nothing.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { Account } from '#shared/types/account.ts'
import { isDeleting } from '../../draft-coordination.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import {
  buildDraftPayload,
  contentEqualsBaseline,
  contentIsUnedited,
  contentOfSnapshot,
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
  // A draft never moves to another mailbox: the new account gets a session of its own.
  if (!account || (isSaved && session.senderAccountId && session.senderAccountId !== account.id)) return null
  session.senderAccountId = account.id
  session.senderAccountEmail = account.email
  session.sharedOwnerEmail = account.isShared ? account.sharedOwnerEmail : undefined

  const content = contentOfSnapshot(snapshot)
  const isForced = session.forceSaveOnce
  session.forceSaveOnce = false
  const isUnchanged = () => {
    if (session.mode === 'draft' && !session.baselineReady) return true
    if (!isSaved) return contentIsUnedited(content, session, slot, snapshot.selfAddrs, account)
    // A running save may carry text that the user has taken back since.
    return !isSaveRunning(session) && contentEqualsBaseline(content, session.baseline)
  }
  if (!isForced && isUnchanged()) return null
  return { session, content, payload: buildDraftPayload(account.id, content, session) }
}

/** Another device has removed the mailbox. The words become a draft in one that is still there. */
export const readOrphanedDraft = (
  { store, state, findAccount }: Context,
  open: OpenDraft | null,
): UnsavedDraft | null => {
  if (!open || open.session.discarding || findAccount(open.session.senderAccountId)) return null
  const { session: lost, slot, composer } = open
  const snapshot = composer.snapshot()
  // Others read along in a shared one.
  const ownAccounts = store.accounts.filter(({ isShared }) => !isShared)
  const heir = findAccount(lost.successor?.senderAccountId)
  const account =
    heir ??
    ownAccounts.find(({ email }) => sameEmail(email, lost.sharedOwnerEmail)) ??
    ownAccounts.find(({ id }) => id === store.activeAccountId) ??
    ownAccounts.find(({ isDefault }) => isDefault) ??
    ownAccounts[0]
  if (!snapshot.accountId || findAccount(snapshot.accountId) || !account) return null
  const written = contentOfSnapshot(snapshot)
  // Files of a message in the lost mailbox can no longer be read.
  const attachments = written.attachments?.filter(({ storageUrl }) => storageUrl)
  const content = { ...written, fromAddress: undefined, attachments }
  const session = (heir && lost.successor) || createOrphanSession(lost, account)
  const isUnchanged = () => {
    if (isSaveRunning(session)) return false
    if (session.emailId) return contentEqualsBaseline(content, session.baseline)
    if (!lost.emailId) return contentIsUnedited(written, lost, slot, snapshot.selfAddrs)
    // The cached draft goes with its mailbox. An IMAP server never had it, and a shared mailbox is closed to the user now.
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

/** Nothing of the lost mailbox means anything in another one. */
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
