// Remembers which routes to mail servers fail. The backend serves all accounts but those of IMAP, and each of these has
// a server of its own. A conversation can fail because its route is down, or on its own, as when its text is too large.
// Only an answer for another conversation tells the two apart.

import { isImapAccountId } from '#shared/mail/account-ids.ts'

type Conversation = Readonly<{ accountId: string; threadId: string }>

type Route = {
  /** Accounts that were seen on this route. */
  readonly accountIds: Set<string>
  /** Conversations that have failed since the route last answered. */
  readonly failed: Set<string>
  /** Failed conversations that wait until the route has answered for another, or none is left. */
  readonly held: Set<string>
  failuresInRow: number
  /** Outages since the route last answered. */
  outages: number
  restsUntil: number
}

type Failures = Readonly<{
  count: number
  /** True when the route has answered for another conversation meanwhile. */
  areOwn: boolean
}>

type Consequence = Readonly<{
  attempt: number
  /** How long the conversation rests because it has failed too often on its own, or 0. */
  cooldownMs: number
  /** How long the whole route rests, or 0. */
  outageMs: number
}>

const RETRY_MS = 30_000
const FAILURES_PER_OUTAGE = 3
const MAX_OUTAGE_REST_MS = 2 * 60_000
const OWN_FAILURES_PER_REST = 3
const COOLDOWN_MS = 10 * 60_000

/**
 * Knows when each conversation and each route may be asked again. Times are those of a clock that only goes forward.
 */
export class Routes {
  readonly #routes = new Map<string, Route>()
  /** Maps a conversation to its failures, until it is fetched. */
  readonly #failures = new Map<string, Failures>()
  /** Maps a conversation to the time at which it may be asked for again. */
  readonly #retryTimes = new Map<string, number>()

  noteFailure({ accountId, threadId }: Conversation, now: number): Consequence {
    const { count, areOwn } = this.#failures.get(threadId) ?? { count: 0, areOwn: false }
    const attempt = count + 1
    this.#failures.set(threadId, { count: attempt, areOwn })
    const outageMs = areOwn ? 0 : this.#noteOutage(accountId, threadId, now)
    // When this device has all other texts, no answer can tell whose fault it is. One or two conversations are no sign
    // of an outage.
    const isLikelyOwn = areOwn || this.#routeOf(accountId).failed.size < FAILURES_PER_OUTAGE
    const cooldownMs = isLikelyOwn && attempt >= OWN_FAILURES_PER_REST ? COOLDOWN_MS : 0
    this.#retryTimes.set(threadId, now + (cooldownMs || RETRY_MS))
    return { attempt, cooldownMs, outageMs }
  }

  /** Notes an answer. `isFetched` is false when the server has refused the conversation. */
  noteAnswer({ accountId, threadId }: Conversation, isFetched: boolean): void {
    const route = this.#routeOf(accountId)
    for (const id of route.failed) if (id !== threadId) this.#failures.set(id, { count: 1, areOwn: true })
    route.failed.clear()
    route.held.clear()
    route.failuresInRow = 0
    route.outages = 0
    if (!isFetched) return
    this.#failures.delete(threadId)
    this.#retryTimes.delete(threadId)
  }

  isResting(accountId: string, now: number): boolean {
    return this.#routeOf(accountId).restsUntil > now
  }

  listRestingAccounts(now: number): readonly string[] {
    return this.#listResting(now).flatMap(({ accountIds }) => [...accountIds])
  }

  listHeldConversations(now: number): readonly string[] {
    const resting = [...this.#retryTimes].filter(([, retryTime]) => retryTime > now)
    return [...resting.map(([id]) => id), ...this.#routes.values().flatMap(({ held }) => held)]
  }

  /** Releases the waiting conversations when nothing else is left to ask for. Returns whether there were any. */
  releaseHeld(now: number): boolean {
    const released = [...this.#routes.values()].filter(
      ({ restsUntil, held }) => restsUntil <= now && held.size > 0,
    )
    for (const { held } of released) held.clear()
    return released.length > 0
  }

  /** Returns when the next conversation or route ends its rest; null when none rests. */
  findRetryTime(now: number): number | null {
    const routeTimes = this.#listResting(now).map(({ restsUntil }) => restsUntil)
    const times = [...this.#retryTimes.values(), ...routeTimes].filter(time => time > now)
    return times.length > 0 ? Math.min(...times) : null
  }

  #noteOutage(accountId: string, threadId: string, now: number): number {
    const route = this.#routeOf(accountId)
    route.failed.add(threadId)
    route.held.add(threadId)
    if (++route.failuresInRow < FAILURES_PER_OUTAGE) return 0
    route.failuresInRow = 0
    const restMs = Math.min(RETRY_MS * 2 ** route.outages++, MAX_OUTAGE_REST_MS)
    route.restsUntil = now + restMs
    return restMs
  }

  #listResting(now: number): readonly Route[] {
    return [...this.#routes.values()].filter(({ restsUntil }) => restsUntil > now)
  }

  #routeOf(accountId: string): Route {
    const key = isImapAccountId(accountId) ? accountId : 'backend'
    const route = this.#routes.getOrInsertComputed(key, () => ({
      accountIds: new Set(),
      failed: new Set(),
      held: new Set(),
      failuresInRow: 0,
      outages: 0,
      restsUntil: 0,
    }))
    route.accountIds.add(accountId)
    return route
  }
}
