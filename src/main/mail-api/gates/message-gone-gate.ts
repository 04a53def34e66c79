// Messages that the provider no longer has. Without this, a view that still shows one would request it again
// and again.

type Id = string | null | undefined

type Entry = Readonly<{
  /** Reads are refused. */
  isGone: boolean
  /** Number of reads refused since the message was found to be gone. */
  refusedReads: number
  /** Counter value when the message was last seen alive, or 0 for never. */
  seenAlive: number
}>

/**
 * Taken before a read. Anything learned about the message before its answer arrives takes precedence over
 * the answer.
 */
export type GateObservation = Readonly<{ key: string; epoch: number; seenAlive: number }>

const MAX_GONE_ENTRIES = 2000
const REPORTED_COUNTS: readonly number[] = [1, 5, 20, 50, 100, 200]

/** In the order of their last change, oldest first. */
const entries = new Map<string, Entry>()
/** Number of running reads, by message. */
const observers = new Map<string, number>()
let epoch = 0
let sightings = 0

const keyOf = (accountId: Id, emailId: Id): string => `${accountId}\0${emailId}`

/** Inserts it as the newest entry. */
const insert = (key: string, entry: Entry): void => {
  if (!entries.delete(key) && entries.size >= MAX_GONE_ENTRIES) {
    const [oldest = ''] = entries.keys()
    entries.delete(oldest)
  }
  entries.set(key, entry)
}

/** Returns true when the message is newly marked as gone. */
export const markMessageGone = (accountId: Id, emailId: Id, observation?: GateObservation): boolean => {
  if (!accountId || !emailId) return false
  const key = keyOf(accountId, emailId)
  const entry = entries.get(key)
  const seenAlive = entry?.seenAlive ?? 0
  if (observation && (observation.epoch !== epoch || seenAlive > observation.seenAlive)) return false
  if (entry?.isGone) return false
  insert(key, { isGone: true, refusedReads: 0, seenAlive })
  return true
}

/** Call this for every message that is seen alive. */
export const clearMessageGone = (accountId: Id, emailId: Id): void => {
  if (!accountId || !emailId) return
  const key = keyOf(accountId, emailId)
  sightings += 1
  const alive = { isGone: false, refusedReads: 0, seenAlive: sightings }
  if (entries.has(key)) entries.set(key, alive)
  else if (observers.has(key)) insert(key, alive)
}

export const clearMessageGoneForAccount = (accountId: string): void => {
  for (const key of entries.keys()) {
    if (!key.startsWith(keyOf(accountId, ''))) continue
    sightings += 1
    entries.set(key, { isGone: false, refusedReads: 0, seenAlive: sightings })
  }
}

export const isMessageGone = (accountId: Id, emailId: Id): boolean =>
  entries.get(keyOf(accountId, emailId))?.isGone ?? false

/** Returns how many reads were refused, including this one, or 0 for a message that is not gone. */
export const recordSuppressedRead = (accountId: Id, emailId: Id): number => {
  const key = keyOf(accountId, emailId)
  const entry = entries.get(key)
  if (!entry?.isGone) return 0
  const refusedReads = entry.refusedReads + 1
  insert(key, { ...entry, refusedReads })
  return refusedReads
}

/** Only some counts are reported, so that one message causes few reports. */
export const isSuppressionReportable = (refusedReads: number): boolean =>
  REPORTED_COUNTS.includes(refusedReads)

export const observeGate = (accountId: Id, emailId: Id): GateObservation => {
  const key = keyOf(accountId, emailId)
  observers.set(key, (observers.get(key) ?? 0) + 1)
  return { key, epoch, seenAlive: sightings }
}

export const releaseGateObservation = (observation: GateObservation): void => {
  if (observation.epoch !== epoch) return
  const others = (observers.get(observation.key) ?? 0) - 1
  if (others > 0) observers.set(observation.key, others)
  else observers.delete(observation.key)
}

/** Call this when the user's mailbox closes. Answers that are still on their way then change nothing. */
export const resetMessageGoneGate = (): void => {
  entries.clear()
  observers.clear()
  epoch += 1
}
