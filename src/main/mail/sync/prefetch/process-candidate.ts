// Fetches the conversation of one message that lacks its body, and stores the bodies of all its members.

import { imapMemberRefs } from '#main/mail-api/actions/imap-members.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { chargeFailure, toLogFields } from './failure-outcome.ts'
import type { PrefetchCandidate, PrefetchContext, PrefetchOutcome } from './prefetch-context.ts'

/**
 * Only `written` for the candidate's own message counts as progress; the two others lead to a
 * strike.
 */
type WriteResult = 'written' | 'protected' | 'no-row'

/** Maps each message of the server's answer to what became of it. */
type Writes = ReadonlyMap<string, WriteResult>

/**
 * Returns `ok` whenever the server has answered and the writes went through, even if the candidate
 * still lacks its body; the strike for that is given in `chargeNoProgress`. A throw from the fetch
 * or from the database ends in `chargeFailure`.
 */
export const processCandidate = async (
  prefetch: PrefetchContext,
  candidate: PrefetchCandidate,
): Promise<PrefetchOutcome> => {
  const { signal } = prefetch.stopping
  const startMs = performance.now()
  try {
    const messages = await fetchConversation(prefetch, candidate)
    // A stop during the fetch leaves nothing written and nobody charged. Past this point the
    // writes run to their end, as the signal is not read again unless something throws.
    if (signal.aborted) return 'stopped'
    // Runs before the writes, so a failing write cannot suppress it, and at most once however many
    // members hold an invitation.
    if (messages.some(message => message.calendarInvitation != null))
      prefetch.onCalendarInviteDetected?.(candidate.accountId)
    const writes = await writeBodies(prefetch, messages)
    if (isImapAccountId(candidate.accountId)) prefetch.previewedAccounts.add(candidate.accountId)
    // The candidate's own result decides, not those of its siblings. The `await` keeps a failing
    // database read inside this `try`.
    if (writes.get(candidate.emailId) === 'written') reportSuccess(prefetch, candidate, writes, startMs)
    else await chargeNoProgress(prefetch, candidate, writes, startMs)
    return 'ok'
  } catch (error) {
    // An error after a stop may be just the effect of the stop, so it is charged to nobody.
    return signal.aborted ? 'stopped' : chargeFailure(prefetch, candidate, error)
  }
}

const fetchConversation = async (
  prefetch: PrefetchContext,
  candidate: PrefetchCandidate,
): Promise<readonly EmailRow[]> => {
  const { emailId, threadId, accountId, accountEmail } = candidate
  // IMAP accounts ask by member, and only for those that still lack a body. For other accounts
  // `memberIds` stays undefined and the thread id alone names the conversation.
  const memberIds = isImapAccountId(accountId)
    ? imapMemberRefs(await listBodilessMembers(prefetch, candidate), emailId)
    : undefined
  const { messages } = await prefetch.emailApi.getThreadMessages({
    threadId,
    accountId,
    accountEmail: accountEmail ?? '',
    memberIds,
    source: 'body_prefetch',
  })
  return messages
}

const listBodilessMembers = ({ storage }: PrefetchContext, { accountId, threadId }: PrefetchCandidate) =>
  storage.listThreadMemberIds(accountId, threadId, { bodilessOnly: true })

/** Writes one body per call, so that a read of the user never waits behind a whole conversation. */
const writeBodies = async ({ storage }: PrefetchContext, messages: readonly EmailRow[]): Promise<Writes> => {
  const writes = new Map<string, WriteResult>()
  // The writes run one after another. If one throws, the bodies before it have already been handed
  // to the database, but the map is lost and the whole conversation is charged as failed.
  for (const message of messages) {
    const { id, htmlBody, textBody } = message
    // Without an id there is no row to address, and the message is missing from the counts too.
    if (!id) continue
    const { snippet, attachments } = message
    const extras = { ...pickInvitation(message), ...(snippet && { snippet }), attachments }
    // An IMAP message without a text says null. One that is so large that its text was left out does not name it.
    const text = textBody === null ? '' : (textBody ?? null)
    // A missing and a null `htmlBody` both become null, whereas for the text null becomes an empty
    // string and only a missing one becomes null.
    writes.set(id, await storage.upsertBodyForPrefetch(id, htmlBody ?? null, text, extras))
  }
  return writes
}

const pickInvitation = ({ calendarInvitation, calendarData }: EmailRow) =>
  calendarInvitation || calendarData
    ? { ...(calendarInvitation && { calendarInvitation }), ...(calendarData && { calendarData }) }
    : null

const countWrites = (writes: Writes) => {
  const count = (wanted: WriteResult) => [...writes.values()].filter(result => result === wanted).length
  return {
    size: writes.size,
    written: count('written'),
    protected: count('protected'),
    no_row: count('no-row'),
  }
}

const reportSuccess = (
  { log, messageStrikes, track }: PrefetchContext,
  candidate: PrefetchCandidate,
  writes: Writes,
  startMs: number,
): void => {
  // Clears earlier strikes, so a message with two of them starts again at one if it fails later.
  messageStrikes.forgive(candidate.emailId)
  const counts = countWrites(writes)
  const durationMs = Math.round(performance.now() - startMs)
  track('body_prefetch_thread_succeeded', {
    thread_size: counts.size,
    written_count: counts.written,
    protected_count: counts.protected,
    duration_ms: durationMs,
  })
  log('info', 'Thread ok', { ...toLogFields(candidate), ...counts, duration_ms: durationMs })
}

const chargeNoProgress = async (
  prefetch: PrefetchContext,
  candidate: PrefetchCandidate,
  writes: Writes,
  startMs: number,
): Promise<void> => {
  const { log, messageStrikes, track } = prefetch
  // Undefined when the answer did not contain the candidate; only then are siblings looked up and
  // charged.
  const ownWrite = writes.get(candidate.emailId)
  // Each of these siblings would otherwise become the candidate in turn, and fetch the same answer three more times.
  const missingSiblings = (ownWrite ? [] : await listBodilessMembers(prefetch, candidate)).filter(
    id => id !== candidate.emailId && !writes.has(id) && !messageStrikes.blacklist.has(id),
  )
  // If M1 is the candidate, M2 and M3 lack bodies and the answer holds only M3, then M1 and M2 get
  // one strike each. Blacklisted ids are left out above, because their count was deleted and a
  // strike would start a new one.
  for (const id of missingSiblings) messageStrikes.strike(id)
  const { attempt, blacklisted } = messageStrikes.strike(candidate.emailId)

  const counts = countWrites(writes)
  track('body_prefetch_email_no_progress', {
    reason: explainNoProgress(writes, ownWrite),
    attempt,
    blacklisted,
    thread_size: counts.size,
    written_count: counts.written,
    sibling_strikes: missingSiblings.length,
  })
  log('warn', 'Email no-progress', {
    ...toLogFields(candidate),
    ...counts,
    attempt,
    blacklisted: Number(blacklisted),
    sibling_strikes: missingSiblings.length,
    duration_ms: Math.round(performance.now() - startMs),
  })
}

/**
 * The empty answer is tested first, since the candidate's own result is undefined there as well.
 * `written` does not get here, because `processCandidate` reports it as a success.
 */
const explainNoProgress = (writes: Writes, ownWrite: WriteResult | undefined): string => {
  if (writes.size === 0) return 'empty_thread_response'
  if (!ownWrite) return 'not_in_thread_response'
  return ownWrite === 'protected' ? 'protected' : 'no_row'
}
