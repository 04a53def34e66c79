// Finds the draft of an upload whose answer was lost. The first upload of a draft makes it on the server. Without an
// answer nobody here knows that draft: another upload would make a second one, and a send or a discard would leave it
// behind. So it is looked for by what was uploaded.

import { isDeepStrictEqual } from 'node:util'
import type { Clock } from '#main/foundation/clock.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { recordsIn } from '#shared/read-fields.ts'
import type { ComposeEmailData, UnansweredDraft } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { Log } from '#shared/types/log.ts'
import { isMaybeApplied, type QueuedOp } from '#shared/types/op-queue.ts'
import { classifyError } from '../dispatch/classify-error.ts'
import { composeDataOf, parsePayload } from '../op-payload.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { addressesOf, isSameText } from './draft-letters.ts'

const NEWEST_DRAFTS = 20
/** How far the clocks of this device and of the server may differ. */
export const CLOCK_DIFFERENCE_MS = 2 * 60_000

/** Uploads `data`, and remembers it for as long as it is open whether the server has carried out the upload. */
export const uploadNotingLoss = async <Saved>(
  { unansweredDrafts }: OpsRun,
  clock: Pick<Clock, 'now'>,
  data: ComposeEmailData,
  upload: () => Promise<Saved>,
): Promise<Saved> => {
  const { emailId, draftId } = data
  const uploaded = { data, since: clock.now() }
  const earlier = (emailId && unansweredDrafts.get(emailId)) || []
  // Each save is stored with these texts, and a draft can be tried again all night.
  const isRepeated = earlier.some(other => isDeepStrictEqual(other.data, data))
  // The draft of an earlier lost answer may have this text soon.
  const isNoted = emailId && !isRepeated && (!draftId || earlier.length > 0)
  // Noted before the answer: newer saves are stored meanwhile, and the process may end.
  if (isNoted) unansweredDrafts.set(emailId, [...earlier, uploaded])
  try {
    const saved = await upload()
    if (emailId) unansweredDrafts.delete(emailId)
    return saved
  } catch (error) {
    const result = classifyError(error)
    const isOpen = result.kind === 'retry' && (result.maybeSent || result.reason === 'http5xx')
    if (isNoted && !isOpen) {
      const others = unansweredDrafts.get(emailId)?.filter(other => other !== uploaded)
      if (others?.length) unansweredDrafts.set(emailId, others)
      else unansweredDrafts.delete(emailId)
    }
    throw error
  }
}

/**
 * Uploads a draft past the queue. `upload` gets the server's id of it when an earlier answer was lost, also that of
 * `earlier`, from before the application started.
 */
export const uploadNewDraftAside = async <Saved>(
  context: OpsContext,
  data: ComposeEmailData & Readonly<{ emailId: string }>,
  upload: (draftId: string | null) => Promise<Saved>,
  earlier?: UnansweredDraft,
): Promise<Saved> => {
  const { run } = context
  // The mailbox is just being opened or closed, but the server can be reached all the same.
  if (!run) return upload(null)
  const { unansweredDrafts } = run
  if (earlier && !unansweredDrafts.has(data.emailId)) unansweredDrafts.set(data.emailId, [earlier])
  const draftId = await findUnansweredDraft(run, context.log, data.emailId)
  return uploadNotingLoss(run, context.clock, data, () => upload(draftId))
}

/**
 * Notes a save that an earlier run of the application has left. That save, or earlier ones, may have reached the
 * server.
 */
export const noteInterruptedSave = ({ unansweredDrafts }: OpsRun, save: QueuedOp): void => {
  const { emailId, status, attemptCount, createdAt } = save
  const data = composeDataOf(save)
  if (!emailId || !isClientTempEmailId(emailId) || !data || data.draftId) return
  const earlier = recordsIn(parsePayload(save)?.apply.unanswered) as readonly UnansweredDraft[]
  const wasUploaded = status === 'running' || attemptCount > 0 || isMaybeApplied(save)
  const uploads = wasUploaded ? [...earlier, { data, since: createdAt }] : earlier
  if (uploads.length > 0) unansweredDrafts.set(emailId, uploads)
}

/**
 * Returns the server's id of the draft, or null when it has none. Fails when the server cannot be reached, or is too
 * busy.
 */
export const findUnansweredDraft = async (
  { unansweredDrafts, emailIdAliases, api, cache }: OpsRun,
  log: Log,
  emailId: string,
): Promise<string | null> => {
  const uploads = unansweredDrafts.get(emailId)
  if (!uploads?.[0] || !api) return null
  const { accountId, accountEmail } = uploads[0].data
  try {
    const folderId = cache?.resolveWellKnownFolderId(accountId, 'drafts') ?? 'drafts'
    const { emails } = await api.listEmails({ accountId, folderId, limit: NEWEST_DRAFTS, includeBody: false })
    for (const listed of emails) {
      const likely = uploads.filter(upload => isLikely(listed, upload))
      if (emailIdAliases.isTaken(listed.id) || likely.length === 0) continue
      const draft = await api.readEmail({ emailId: listed.id, accountId, accountEmail: accountEmail ?? '' })
      if (!likely.some(({ data }) => isSameText(draft, data))) continue
      log.info('found the draft of an upload without an answer', { emailId, serverId: listed.id })
      return listed.draftId || draft.draftId || listed.id
    }
  } catch (error) {
    const isFromServer = error instanceof VURaziError || error instanceof MailApiError
    if (isFromServer && classifyError(error).kind === 'retry') throw error
    log.warn('findUnansweredDraft failed', { emailId, reason: error })
  }
  return null
}

const isLikely = (
  { subject, to, date, isDraft }: Pick<EmailRow, 'subject' | 'to' | 'date' | 'isDraft'>,
  { data, since }: UnansweredDraft,
): boolean =>
  isDraft &&
  (subject ?? '').trim() === (data.subject ?? '').trim() &&
  addressesOf(to) === addressesOf(data.to) &&
  Date.parse(date) > since - CLOCK_DIFFERENCE_MS
