// Asks the backend which destination each message belongs to.

import { askBackend, type BackendAccess } from '#main/session/backend-request.ts'
import { extractJsonBody } from '#main/session/json-answer.ts'
import {
  TIDY_MAX_EMAILS_PER_REQUEST,
  type TidyBlockReason,
  type TidyDestination,
  type TidyPlan,
  type TidyPlanEmail,
  type TidyPlanGroup,
} from '#shared/mail/tidy.ts'
import { textOf } from '#shared/outside-values.ts'
import { finiteNumber, recordOf, type WireRecord, wireList } from '#shared/read-fields.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { Log } from '#shared/types/log.ts'

const TIDY_CLASSIFY_PATH = '/api/inbox-brain/tidy/classify'
const CLASSIFY_TIMEOUT_MS = 60_000
const TIDY_CLASSIFY_CONCURRENCY = 4

/**
 * Keyed by `unknown`, so a status of any type can be looked up; one that is not listed means not
 * blocked.
 */
const BLOCK_REASONS: ReadonlyMap<unknown, TidyBlockReason> = new Map([
  ['quota_exceeded', 'quota'],
  ['not_ready', 'not_ready'],
])

type Classification = Readonly<{
  account: Pick<Account, 'email' | 'platform'>
  emails: readonly EmailRow[]
  destinations: readonly TidyDestination[]
  backend: BackendAccess
  log: Log
  isCancelled: () => boolean
  onProgress: (done: number) => void
}>

type Verdicts = readonly WireRecord[]

/**
 * Throws the first failure of a batch, unless the request was cancelled: then the result is to be ignored. `blocked`
 * means that the backend does not sort mail for this user at the moment.
 */
export const classifyEmails = async (
  classification: Classification,
): Promise<Readonly<{ verdicts: Verdicts }> | Readonly<{ blocked: TidyBlockReason }>> => {
  const { emails, destinations, isCancelled, onProgress } = classification
  const verdicts: WireRecord[] = []
  let blocked: TidyBlockReason | undefined
  // Wrapped in an object, so that even a thrown `undefined` counts as a failure.
  let failure: Readonly<{ error: unknown }> | undefined
  let doneCount = 0

  // One iterator shared by all workers: each call of `next` hands a batch to a single worker, so
  // none is sent twice. Without destinations there is nothing to choose from, and no request is
  // made.
  const waiting = (destinations.length > 0 ? batchesOf(emails) : []).values()
  const work = async (): Promise<void> => {
    // Checked before each new batch. When one worker is blocked or fails, the others finish the
    // batch they have and then stop.
    while (!blocked && !failure && !isCancelled()) {
      const { value: batch } = waiting.next()
      if (!batch) return
      try {
        const answer = await classifyBatch(classification, batch)
        if ('blocked' in answer) {
          blocked ??= answer.blocked
          return
        }
        // Batches finish in any order, so the verdicts do not follow the order of the mail.
        // `groupVerdicts` looks them up by id for that reason.
        verdicts.push(...answer.verdicts)
        doneCount += batch.length
        if (!isCancelled()) onProgress(doneCount)
      } catch (error) {
        // Kept instead of thrown, so that `Promise.all` waits for the other workers and no request
        // is still running when the error is passed on.
        failure ??= { error }
      }
    }
  }
  await Promise.all(Array.from({ length: TIDY_CLASSIFY_CONCURRENCY }, work))
  // A failure wins over a block if both happened.
  if (failure && !isCancelled()) throw failure.error
  return blocked ? { blocked } : { verdicts }
}

/**
 * The last batch may be shorter: if the limit were 50, 120 messages would give batches of 50, 50
 * and 20. An empty list gives no batch.
 */
const batchesOf = (emails: readonly EmailRow[]): readonly (readonly EmailRow[])[] =>
  Array.from({ length: Math.ceil(emails.length / TIDY_MAX_EMAILS_PER_REQUEST) }, (_, index) =>
    emails.slice(index * TIDY_MAX_EMAILS_PER_REQUEST, (index + 1) * TIDY_MAX_EMAILS_PER_REQUEST),
  )

/**
 * Tries a batch a second time, at once, after any error. A block is returned and not thrown, so it
 * is not tried again, and a second error goes to the caller.
 */
const classifyBatch = async (classification: Classification, batch: readonly EmailRow[]) => {
  try {
    return await askForVerdicts(classification, batch)
  } catch (error) {
    // Nobody needs the result any more, so the second request is spared.
    if (classification.isCancelled()) throw error
    classification.log.warn('classify batch retry', { size: batch.length, msg: error })
    return askForVerdicts(classification, batch)
  }
}

const askForVerdicts = async (
  { account, destinations, backend, log }: Classification,
  batch: readonly EmailRow[],
): Promise<Readonly<{ verdicts: Verdicts }> | Readonly<{ blocked: TidyBlockReason }>> => {
  const request = {
    emails: batch.map(email => ({
      id: email.id,
      account_email: account.email,
      platform: account.platform,
      from: email.from,
      subject: email.subject,
      snippet: email.snippet,
      date: email.date,
      label_ids: email.labels ?? [],
    })),
    categories: buildCategories(destinations),
    apply: false,
  }
  const client = await askBackend(backend, TIDY_CLASSIFY_PATH, request, { timeout: CLASSIFY_TIMEOUT_MS })
  if (!client.ok) {
    // A status of 0 is logged as unknown too.
    const status = client.status || 'unknown'
    log.warn('classify', { httpStatus: status })
    // Returned as a block, because throwing would lead to a second attempt with the same access.
    if (status === 401 || status === 403) return { blocked: 'access' }
    throw new Error(`classify HTTP ${status}`)
  }
  const answer = extractJsonBody(client)
  // A block can also come with a successful status, so the body has to be checked before its
  // results are read.
  const blocked = BLOCK_REASONS.get(answer?.status)
  return blocked ? { blocked } : { verdicts: wireList(answer?.results).map(recordOf) }
}

/**
 * The position is the only link between a category and its destination. The request and
 * `groupVerdicts` must therefore use the same list in the same order.
 */
const categoryIdAt = (index: number): string => `f${index}`

const buildCategories = (destinations: readonly TidyDestination[]) =>
  destinations.map(({ name, isNew }, index) => ({
    id: categoryIdAt(index),
    name,
    description: isNew
      ? `Mail that belongs in a new folder the user wants, named "${name}".`
      : `Mail the user files into their folder "${name}".`,
  }))

/** Groups the mail by destination. Mail without a verdict that names one is unsure. */
export const groupVerdicts = (
  emails: readonly EmailRow[],
  destinations: readonly TidyDestination[],
  verdicts: Verdicts,
): Pick<TidyPlan, 'groups' | 'unsure'> => {
  // If a message has several verdicts, the last one counts.
  const verdictOf = new Map(verdicts.map(verdict => [verdict.email_id, verdict]))
  const destinationOf = new Map<unknown, TidyDestination>(
    destinations.map((destination, index) => [categoryIdAt(index), destination]),
  )
  // Gets an entry only when a message is filed, so destinations without mail do not become groups.
  const filed = new Map<TidyDestination, TidyPlanGroup['emails'][number][]>()
  const unsure: TidyPlanEmail[] = []
  for (const { id, subject, from } of emails) {
    const email = { emailId: id, subject, from: textOf(from) }
    // A message without a verdict has no decision and so becomes unsure.
    const { decision, category_id, probability } = verdictOf.get(id) ?? {}
    // An unknown category ends as unsure as well: with three destinations the ids run from f0 to
    // f2, and f3 finds nothing.
    const destination = decision === 'matched' ? destinationOf.get(category_id) : undefined
    if (!destination) unsure.push(email)
    else filed.getOrInsert(destination, []).push({ ...email, probability: finiteNumber(probability) ?? null })
  }
  const groups = [...filed].map(([{ id, name, isNew }, members]) => ({
    folderId: id,
    folderName: name,
    ...(isNew && { isNew }),
    emails: members,
  }))
  return { groups: groups.toSorted(byCountThenName), unsure }
}

/**
 * Largest group first. Equal sizes give 0, which is falsy, so the names decide: groups of 2, 5 and
 * 2 named B, C and A come out as C, A, B.
 */
const byCountThenName = (one: TidyPlanGroup, other: TidyPlanGroup): number =>
  other.emails.length - one.emails.length || one.folderName.localeCompare(other.folderName)
