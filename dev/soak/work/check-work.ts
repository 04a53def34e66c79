// Compares what the application has confirmed about mail with its servers, and its counts with its lists.

import { setTimeout as pause } from 'node:timers/promises'
import type { OutboxEntry } from '#shared/types/op-queue.ts'
import { waitForEqualCache } from '../compare-cache.ts'
import type { World } from '../world.ts'
import { ask } from './ask.ts'
import { type Desk, type FiledMessage, PLACES } from './desks.ts'
import type { Promises, SortedMessage, WrittenMessage } from './promises.ts'
import { readList } from './sort-mail.ts'

/** How long a due change may stay in the queue. Before that it may only be waiting for its next attempt. */
const STANDSTILL_LIMIT_MS = 90_000
const LOOK_PAUSE_MS = 200
const OUTCOME_UNKNOWN = 'send_outcome_unknown'

/** Returns a summary of what was compared, or throws everything that is wrong. */
export const checkWork = async (
  world: World,
  desks: readonly Desk[],
  promises: Promises,
): Promise<string> => {
  const startMs = performance.now()
  const failedSends = (await waitForEmptyQueue(world)).filter(isFailedSend)
  // Discards failed sends, as a user does in the outbox. Their text then becomes a draft.
  for (const { id } of failedSends) await ask(world.callMail('opsDiscardOp', id))
  await waitForEmptyQueue(world)

  const faults: string[] = []
  for (const desk of desks) {
    const filed = Map.groupBy(await desk.readServer(), ({ subject }) => subject)
    const sent = Map.groupBy(await desk.listSent(), ({ subject }) => subject)
    for (const message of promises.sortedAt(desk))
      faults.push(...compareSorted(message, filed.get(message.subject)))
    const drafts = await readDrafts(world, desk)
    for (const message of promises.writtenAt(desk)) {
      const seen = {
        left: sent.get(message.subject)?.map(({ text }) => text) ?? [],
        failures: failedSends.flatMap(send =>
          send.subject === message.subject ? (send.lastErrorCode ?? '') : [],
        ),
        uploaded: (filed.get(message.subject) ?? []).flatMap(({ place, text }) =>
          place === 'drafts' ? text : [],
        ),
        repeatedUploads: countRepeatedUploads(world, message),
        ...(await readDraftsOf(world, message, drafts)),
      }
      faults.push(...compareWritten(message, seen))
      if (seen.failures.length > 0) message.state = stateAfterFailure(message, seen)
    }
  }
  if (faults.length > 0) throw new Error(`Confirmed changes are lost or wrong:\n${faults.join('\n')}`)

  const cache = await waitForEqualCache(world)
  for (const desk of desks) faults.push(...(await compareLists(world, desk)))
  if (faults.length > 0) throw new Error(`Wrong lists:\n${faults.join('\n')}`)
  const seconds = ((performance.now() - startMs) / 1000).toFixed(1)
  return `${promises.sorted.size} sorted and ${promises.written.size} written messages are right after ${seconds} s, ${failedSends.length} sends had failed; ${cache}`
}

const isFailedSend = ({ opType, status }: OutboxEntry): boolean => opType === 'send' && status === 'dead'

/** Waits until the queue is empty. Returns the rows that remain because they have failed. */
const waitForEmptyQueue = async ({ callMail }: World): Promise<readonly OutboxEntry[]> => {
  let lastState = ''
  let stillSinceMs = performance.now()
  for (;;) {
    const outbox = await ask(callMail('opsListOutbox'))
    const rows = outbox.answer === 'given' ? outbox.data : []
    const waiting = rows.filter(({ status }) => status === 'queued' || status === 'running')
    if (outbox.answer === 'given' && waiting.length === 0) return rows
    const state = JSON.stringify(waiting)
    const isResting = waiting.some(({ nextRetryAt }) => nextRetryAt !== null && nextRetryAt > Date.now())
    if (state !== lastState || isResting) stillSinceMs = performance.now()
    lastState = state
    if (performance.now() - stillSinceMs > STANDSTILL_LIMIT_MS)
      throw new Error(`The queue makes no progress:\n${waiting.map(row => JSON.stringify(row)).join('\n')}`)
    await pause(LOOK_PAUSE_MS)
  }
}

const compareSorted = (
  { subject, possible }: SortedMessage,
  filed: readonly FiledMessage[] = [],
): string[] => {
  const [message, ...others] = filed
  if (others.length > 0) return [`"${subject}" lies in ${filed.map(({ place }) => place).join(' and ')}`]
  const expected = `[${[...possible.place].join(' or ')}]`
  if (!possible.place.has(message?.place ?? null))
    return [`"${subject}" lies in ${message?.place ?? 'no folder'}, not in ${expected}`]
  if (!message) return []
  return [
    ...(possible.unread.has(message.unread) ? [] : [`"${subject}" has the wrong read mark`]),
    ...(possible.starred.has(message.starred) ? [] : [`"${subject}" has the wrong star`]),
  ]
}

type Seen = Readonly<{
  left: readonly string[]
  /** The error codes of the message's failed sends. */
  failures: readonly string[]
  uploaded: readonly string[]
  /** The texts that the application's list of drafts shows. */
  shown: readonly string[]
  /**
   * How many uploads were repeated. Each may have left a copy, because the server cannot recognise a repeated
   * upload after a lost answer.
   */
  repeatedUploads: number
  /** Whether the list marks the newest text as not saved on the server. */
  isMarkedUnsaved: boolean
}>

const compareWritten = ({ subject, state, savedWords, desk }: WrittenMessage, seen: Seen): string[] => {
  const { left, failures, uploaded, shown, repeatedUploads, isMarkedUnsaved } = seen
  const hasWords = (text: string) => savedWords.every(word => new RegExp(`\\b${word}\\b`).test(text))
  const mostDrafts = Math.max(shown.length, uploaded.length) - repeatedUploads
  const hasDraft = mostDrafts > 0
  const faults: string[] = []
  const expect = (isRight: boolean, fault: string) => isRight || faults.push(fault)

  expect(left.length <= 1, 'was sent twice')
  if (left.length > 0) {
    expect(state !== 'draft' && state !== 'discarded', 'was sent unasked')
    expect(
      failures.every(code => code === OUTCOME_UNKNOWN),
      'has left, and is reported as failed',
    )
    expect(left.every(hasWords), 'left without its last words')
    expect(!hasDraft || failures.length > 0 || state === 'left', 'has left, and its draft is still there')
  } else if (state === 'discarded') expect(!hasDraft, 'is back after it was discarded')
  else if (state !== 'draft or discarded' && savedWords.length > 0) {
    expect(state !== 'sent' || failures.length > 0, 'was never sent')
    expect(shown.some(hasWords), 'has lost words')
    expect(
      !desk.uploadsDrafts || isMarkedUnsaved || uploaded.some(hasWords),
      'has words that the server lacks',
    )
    expect(mostDrafts <= 1, 'has become several drafts')
  }
  const details = JSON.stringify({ state, savedWords, ...seen })
  return faults.map(fault => `"${subject}" ${fault}: ${details}`)
}

const countRepeatedUploads = ({ app }: World, { subject }: WrittenMessage): number => {
  const isNewDraft = (body: unknown) => {
    const asked = body as Readonly<{ subject?: string; draft_id?: string }>
    return asked.subject === subject && !asked.draft_id
  }
  const uploads = app.backend.requests.to('POST /api/vu-zodar/emails/draft/upsert')
  return Math.max(0, uploads.filter(request => isNewDraft(request.json())).length - 1)
}

/** Returns the state of a message after a failed send. A draft without any confirmed word may be missing. */
const stateAfterFailure = ({ savedWords }: WrittenMessage, { left }: Seen): WrittenMessage['state'] => {
  if (left.length > 0) return 'left'
  return savedWords.length > 0 ? 'draft' : 'draft or discarded'
}

/** Reads the application's list of drafts, and which of them it marks as not saved. */
const readDrafts = async (world: World, desk: Desk) => {
  const list = await readList(world, desk, 'drafts')
  if (list.answer === 'cut off') throw new Error('The drafts cannot be read')
  const unsaved = await ask(world.callMail('listFailedDraftIds', desk.accountId))
  return {
    rows: Map.groupBy(list.data.emails, ({ subject }) => subject),
    unsaved: new Set(unsaved.answer === 'given' ? unsaved.data : []),
  }
}

const readDraftsOf = async (
  world: World,
  { desk: { accountId }, subject }: WrittenMessage,
  drafts: Awaited<ReturnType<typeof readDrafts>>,
): Promise<Pick<Seen, 'shown' | 'isMarkedUnsaved'>> => {
  const rows = drafts.rows.get(subject) ?? []
  const shown: string[] = []
  for (const row of rows) {
    const pending = await ask(world.callMail('getPendingDraft', row.id))
    const opened = await ask(world.callMail('openEmail', { accountId, emailId: row.id }))
    const stored = opened.answer === 'given' ? opened.data.email.htmlBody || opened.data.email.textBody : ''
    shown.push((pending.answer === 'given' && pending.data?.payload.body) || stored || '')
  }
  return { shown, isMarkedUnsaved: rows.some(({ id }) => drafts.unsaved.has(id)) }
}

/**
 * Compares the lists with the server. The cache is up to date by now, so mail that a list lacks is wrongly
 * hidden.
 */
const compareLists = async (world: World, desk: Desk): Promise<readonly string[]> => {
  const faults: string[] = []
  const filed = await desk.readServer()
  for (const place of PLACES) {
    const name = `${desk.name} ${place}`
    // Some of these folders may not have been opened or scrolled to their end yet, so they are loaded first.
    const folder = { accountId: desk.accountId, folderId: desk.folderIds[place] }
    await ask(world.callMail('updateFolder', folder))
    await ask(world.callMail('listFromNetwork', { ...folder, limit: 500 }))
    const list = await readList(world, desk, place)
    if (list.answer === 'cut off') throw new Error(`${name} cannot be read`)
    const { emails, geometry } = list.data
    const listed = new Set(emails.map(({ subject }) => subject))
    const hidden = filed.filter(message => message.place === place && !listed.has(message.subject))
    for (const { subject } of hidden)
      faults.push(`${name} hides "${subject}" behind ${JSON.stringify(readChangesOf(world, desk, subject))}`)
    const unlisted = readUnlisted(world, folder, emails)
    // A late answer of the server can restore a removed message in the cache. It stays hidden until a later
    // answer removes it again.
    const gone = new Set(unlisted.flatMap(({ email_id, has_left }) => (has_left === 1 ? email_id : [])))
    if (geometry.total !== emails.length + gone.size)
      faults.push(
        `${name} counts ${geometry.total} messages and lists ${emails.length}, without ${JSON.stringify(unlisted)}`,
      )
  }
  return faults
}

type UnlistedMessage = Readonly<{ email_id: string; has_left: 0 | 1 | null }>

const readUnlisted = (
  { query }: World,
  folder: Readonly<{ accountId: string; folderId: string }>,
  listed: readonly Readonly<{ id: string }>[],
) =>
  query<UnlistedMessage>(
    `SELECT place.email_id, subject, draft_state, date_ts, op_type, status, confirmed_at,
       status = 'confirmed' AND source_folder = folder_id AS has_left
     FROM email_folders AS place LEFT JOIN emails ON emails.id = place.email_id
     LEFT JOIN op_queue ON op_queue.email_id = place.email_id OR op_queue.thread_id = emails.thread_id
     WHERE place.account_id = ? AND folder_id = ? AND place.email_id NOT IN (SELECT value FROM json_each(?))`,
    folder.accountId,
    folder.folderId,
    JSON.stringify(listed.map(({ id }) => id)),
  )

const readChangesOf = ({ query }: World, { accountId }: Desk, subject: string) =>
  query(
    `SELECT op_type, status, source_folder, created_at, confirmed_at, emails.id = email_id AS is_own, payload_json
     FROM emails JOIN op_queue ON op_queue.email_id = emails.id OR op_queue.thread_id = emails.thread_id
     WHERE emails.account_id = ? AND subject = ? ORDER BY op_queue.rowid`,
    accountId,
    subject,
  )
