// Holds what the application has promised beside what its servers have, and its counts beside its lists.

import { setTimeout as pause } from 'node:timers/promises'
import type { OutboxEntry } from '#shared/types/op-queue.ts'
import { waitForEqualCache } from '../compare-cache.ts'
import type { World } from '../world.ts'
import { ask } from './ask.ts'
import { type Desk, type FiledMessage, PLACES } from './desks.ts'
import type { Promises, SortedMessage, WrittenMessage } from './promises.ts'
import { readList } from './sort-mail.ts'

/** Longer than any pause between two attempts. Until then a change that stands still is only waiting. */
const STANDSTILL_LIMIT_MS = 90_000
const LOOK_PAUSE_MS = 200
const SENT_UNKNOWN = 'send_outcome_unknown'

/** Answers what was compared, or throws all that is wrong. */
export const checkWork = async (
  world: World,
  desks: readonly Desk[],
  promises: Promises,
): Promise<string> => {
  const startMs = performance.now()
  const failedSends = await waitForEmptyQueue(world)
  const faults: string[] = []
  for (const desk of desks) {
    const filed = Map.groupBy(await desk.readServer(), ({ subject }) => subject)
    const sent = Map.groupBy(await desk.listSent(), ({ subject }) => subject)
    for (const message of promises.sorted.values())
      if (message.desk === desk) faults.push(...compareSorted(message, filed.get(message.subject)))
    for (const message of promises.written.values())
      if (message.desk === desk) {
        const seen = {
          left: sent.get(message.subject)?.map(({ text }) => text) ?? [],
          failed: failedSends.filter(({ subject }) => subject === message.subject),
          uploaded: (filed.get(message.subject) ?? []).filter(({ place }) => place === 'drafts'),
          shown: await readDraft(world, message),
        }
        faults.push(...compareWritten(message, seen))
      }
  }
  if (faults.length === 0) {
    const cache = await waitForEqualCache(world)
    faults.push(...(await compareCounts(world, desks)))
    if (faults.length === 0)
      return `${promises.sorted.size} sorted and ${promises.written.size} written messages are right after ${((performance.now() - startMs) / 1000).toFixed(1)} s; ${cache}`
  }
  throw new Error(`Broken promises:\n${faults.join('\n')}`)
}

/** Answers the sends that have failed. */
const waitForEmptyQueue = async ({ callMail }: World): Promise<readonly OutboxEntry[]> => {
  let lastState = ''
  let stillSinceMs = performance.now()
  for (;;) {
    const outbox = await ask(callMail('opsListOutbox'))
    const rows = outbox.answer === 'given' ? outbox.data : []
    const waiting = rows.filter(({ status }) => status === 'queued' || status === 'running')
    if (outbox.answer === 'given' && waiting.length === 0)
      return rows.filter(({ opType, status }) => opType === 'send' && status === 'dead')
    const state = JSON.stringify(waiting)
    if (state !== lastState) stillSinceMs = performance.now()
    lastState = state
    if (performance.now() - stillSinceMs > STANDSTILL_LIMIT_MS)
      throw new Error(`The queue stands still:\n${waiting.map(row => JSON.stringify(row)).join('\n')}`)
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
  failed: readonly OutboxEntry[]
  uploaded: readonly FiledMessage[]
  /** The texts of the drafts that the application lists. */
  shown: readonly string[]
}>

const compareWritten = (message: WrittenMessage, { left, failed, uploaded, shown }: Seen): string[] => {
  const { subject, state, savedWords, desk } = message
  const hasWords = (text: string) => savedWords.every(word => new RegExp(`\\b${word}\\b`).test(text))
  const isUnknown = failed.some(({ lastErrorCode }) => lastErrorCode === SENT_UNKNOWN)
  const faults: string[] = []
  const report = (fault: string) =>
    faults.push(
      `"${subject}" (${state}, ${left.length} left, ${failed.map(({ lastErrorCode, lastError }) => `${lastErrorCode} ${lastError}`).join()}, ${uploaded.length} drafts on the server, ${shown.length} shown): ${fault}`,
    )
  if (left.length > 1) report('sent twice')
  if (left.length > 0 && (state === 'draft' || state === 'discarded')) report('sent unasked')
  if (left.length > 0 && failed.length > 0 && !isUnknown) report('has left, and is reported as failed')
  if (state === 'sent' && left.length === 0 && failed.length === 0) report('was never sent')
  if (left.length > 0) {
    if (!left.every(hasWords)) report('left without its last words')
    if (failed.length === 0 && shown.length + uploaded.length > 0) report('its draft is still there')
    return faults
  }
  if (state === 'discarded') {
    if (shown.length + uploaded.length > 0) report('a discarded draft is back')
    return faults
  }
  if (state === 'draft or discarded' || savedWords.length === 0) return faults
  if (!shown.some(hasWords)) report(`lost words of ${savedWords.join(' ')}: ${shown.join(' | ')}`)
  if (desk.uploadsDrafts && failed.length === 0 && !uploaded.some(({ text }) => hasWords(text)))
    report('the server lacks saved words')
  return faults
}

const readDraft = async (world: World, { desk, subject }: WrittenMessage): Promise<readonly string[]> => {
  const { accountId } = desk
  const list = await readList(world, desk, 'drafts')
  if (list.answer === 'cut off') throw new Error('The drafts cannot be read')
  const texts: string[] = []
  for (const row of list.data.emails.filter(row => row.subject === subject)) {
    const pending = await ask(world.callMail('getPendingDraft', row.id))
    const opened = await ask(world.callMail('openEmail', { accountId, emailId: row.id }))
    const stored = opened.answer === 'given' ? opened.data.email.htmlBody || opened.data.email.textBody : ''
    texts.push((pending.answer === 'given' && pending.data?.payload.body) || stored || '')
  }
  return texts
}

const compareCounts = async (world: World, desks: readonly Desk[]): Promise<string[]> => {
  const faults: string[] = []
  for (const desk of desks)
    for (const place of PLACES) {
      const list = await readList(world, desk, place)
      if (list.answer === 'cut off') throw new Error(`${desk.name} ${place} cannot be read`)
      const { emails, geometry } = list.data
      if (geometry.total !== emails.length)
        faults.push(`${desk.name} ${place} counts ${geometry.total} messages and lists ${emails.length}`)
    }
  return faults
}
