// Keeps what another device has written in a draft while a save or a send of this one waited for the network. The
// server keeps one text of a draft, so the other one becomes a draft of its own first.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { isImapAccountId, isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { recordOf } from '#shared/outside-values.ts'
import { stringsIn } from '#shared/read-fields.ts'
import type { ComposeEmailData, UnsavedVersions } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { classifyError } from '../dispatch/classify-error.ts'
import type { Dispatch } from '../dispatch/dispatch-context.ts'
import { digestOfDraft } from './draft-letters.ts'
import { isNetworkFailure } from './sent-elsewhere.ts'

/**
 * Shorter waits are not checked: while the user writes, a save follows every few seconds, and must cost no further
 * request.
 */
const LONG_WAIT_MS = 20_000
const NEWEST_DRAFTS = 20

type DraftIds = Pick<ComposeEmailData, 'accountId' | 'emailId' | 'draftId'>

/**
 * Keeps the other text before a save. Fails only when the server is to be asked and cannot answer: the save is then
 * tried again.
 */
export const keepTextBeforeSave = async (dispatch: Dispatch, data: ComposeEmailData): Promise<void> => {
  const { cache, log } = dispatch
  const { emailId } = data
  try {
    const unsaved = emailId && (await cache?.readUnsavedVersions(emailId))
    if (unsaved) await keepOtherText(dispatch, data, unsaved)
  } catch (error) {
    if (isTriedAgain(error)) throw error
    log.warn('keepTextBeforeSave failed', { emailId, reason: error })
  }
}

/**
 * Keeps the other text before a send. Fails only without a network, because a server that does not answer must not hold
 * up a message.
 */
export const keepTextBeforeSend = async (dispatch: Dispatch, data: ComposeEmailData): Promise<void> => {
  const { op, payload, log } = dispatch
  const { since, digests } = recordOf(payload.apply.unsaved)
  try {
    if (typeof since === 'number') await keepOtherText(dispatch, data, { since, digests: stringsIn(digests) })
  } catch (error) {
    if (isNetworkFailure(error)) throw error
    log.warn('keepTextBeforeSend failed', { opId: op.id, reason: error })
  }
}

/** Finds what another device has written in a draft since the user has thrown it away. Fails like a save. */
export const findTextSinceDiscard = async (dispatch: Dispatch, draft: DraftIds): Promise<EmailRow | null> => {
  const { since, digests } = recordOf(dispatch.payload.apply.unsaved)
  if (typeof since !== 'number') return null
  try {
    const found = await findOtherText(dispatch, draft, { since, digests: stringsIn(digests) })
    // A Gmail message never changes, so the server has only written the same text in another way.
    const isUnchanged = found?.id === draft.emailId && !isOutlookAccountId(draft.accountId)
    return isUnchanged ? null : found
  } catch (error) {
    if (isTriedAgain(error)) throw error
    dispatch.log.warn('findTextSinceDiscard failed', { emailId: draft.emailId, reason: error })
    return null
  }
}

const isTriedAgain = (error: unknown): boolean =>
  (error instanceof VURaziError || error instanceof MailApiError) && classifyError(error).kind === 'retry'

const findOtherText = async (
  dispatch: Dispatch,
  { accountId, emailId, draftId }: DraftIds,
  { since, digests }: UnsavedVersions,
): Promise<EmailRow | null> => {
  const isRecent = dispatch.clock.now() - since < LONG_WAIT_MS
  if (!emailId || !draftId || isImapAccountId(accountId) || isRecent) return null
  const present = await readPresentDraft(dispatch, { accountId, emailId, draftId })
  return present?.isDraft && !digests.includes(digestOfDraft(present)) ? present : null
}

const keepOtherText = async (
  dispatch: Dispatch,
  data: ComposeEmailData,
  unsaved: UnsavedVersions,
): Promise<void> => {
  const { run, api, log } = dispatch
  const { emailId } = data
  const present = await findOtherText(dispatch, data, unsaved)
  if (!present) return
  // The copy may be there already, when the save or send that followed it has failed.
  const keptText = `${emailId} ${digestOfDraft(present)}`
  if (run.keptTexts.has(keptText)) return
  const copy = await api.upsertDraft(copyOf(present, data))
  run.keptTexts.add(keptText)
  log.info('kept the text of another device', { emailId, copyId: copy.emailId })
}

/** Reads the draft from the server. At Gmail the save of another device has given it another message id. */
const readPresentDraft = async (
  { api, cache, target: { accountEmail } }: Dispatch,
  { accountId, emailId, draftId }: Readonly<{ accountId: string; emailId: string; draftId: string }>,
): Promise<EmailRow | null> => {
  if (isOutlookAccountId(accountId)) return api.readEmail({ emailId, accountId, accountEmail })
  const folderId = cache?.resolveWellKnownFolderId(accountId, 'drafts') ?? 'drafts'
  const { emails } = await api.listEmails({ accountId, folderId, limit: NEWEST_DRAFTS, includeBody: false })
  const listed = emails.find(email => email.draftId === draftId)
  return listed ? api.readEmail({ emailId: listed.id, accountId, accountEmail }) : null
}

/** Makes a new draft of the text, which answers the same message if it is a reply. */
const copyOf = (present: EmailRow, data: ComposeEmailData): ComposeEmailData => ({
  ...data,
  emailId: null,
  draftId: null,
  draftRevision: null,
  originalMessageId: null,
  to: present.to ?? [],
  cc: present.cc ?? [],
  bcc: present.bcc ?? [],
  subject: present.subject,
  body: present.htmlBody || present.textBody || '',
  contentType: present.htmlBody ? 'html' : 'plain',
  attachments: (present.attachments ?? []).map(file => ({
    filename: file.filename,
    mimeType: file.mimeType,
    size: file.size,
    contentId: file.contentId,
    isInline: file.isInlineFromApi,
    originMessageId: present.id,
    originAttachmentId: file.id,
  })),
})
