// Network and server failures during the simulated work. Each ends by itself or with `end`.

import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { json, refusal } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/http/endpoints.ts'
import type { Fault } from '#local-backend/http/faults.ts'
import type { SeededRandom } from '#tests/support/seeded-random.ts'
import type { SmtpStage } from '../../sample/smtp-session.ts'
import { failEverything } from '../fail-everything.ts'
import type { World } from '../world.ts'

/**
 * `end` is absent where the trouble is planned for a single use and so runs out by itself.
 */
type Trouble = Readonly<{ name: string; end?: () => void }>

/**
 * Only routes that write are listed, so these faults leave GET requests alone.
 */
const CHANGES: readonly Endpoint[] = [
  'POST /api/vu-zodar/{...path}',
  'POST /api/ai-calendar/{...path}',
  'PUT /api/ai-calendar/{...path}',
  'DELETE /api/ai-calendar/{...path}',
  'POST /api/project/{...path}',
  'POST /api/velmora-agent/{...path}',
]
const SMTP_STAGES: readonly SmtpStage[] = ['greeting', 'login', 'recipient', 'data', 'message', 'receipt']

/**
 * The last two look alike to the caller but differ in the backend: a lost request changed nothing,
 * while a lost answer hides a change that was made.
 */
const BACKEND_FAULTS: Readonly<Record<string, Fault>> = {
  'a 500': { answer: json({}, 500) },
  'a 503': { answer: refusal(503, 'provider_unavailable', 'Try again later') },
  'a 429': { answer: refusal(429, 'rate_limited') },
  'a lost request': { drop: 'before-effect' },
  'a lost answer': { drop: 'after-effect' },
}

/**
 * Plans the fault for each route separately, so `times` is not shared among them. The returned
 * function withdraws all these plans.
 */
const failChanges = ({ app }: World, fault: Fault, times: number): (() => void) => {
  const removers = CHANGES.map(route => app.backend.faults.plan(route, fault, times))
  return () => {
    for (const remove of removers) remove()
  }
}

/** Cuts all connections to the servers. Returns a function that restores them. */
export const cutNetwork = ({ app, imapLine, smtpLine }: World): (() => void) => {
  // Requests are dropped before they take effect, so the backend does not carry out what the
  // application sees fail.
  const mendBackend = failEverything(app.backend, { drop: 'before-effect' })
  for (const line of [imapLine, smtpLine]) line.cutAfter(0)
  return () => {
    mendBackend()
    for (const line of [imapLine, smtpLine]) line.cutAfter(Infinity)
  }
}

/**
 * Calling an entry starts its trouble at once. The returned name describes it with the values
 * drawn.
 */
const TROUBLES: readonly ((world: World, random: SeededRandom) => Trouble)[] = [
  (world, random) => {
    // Gives 200 to 2699 ms. The delay is planned without a limit, so it lasts until `end`.
    const delayMs = 200 + random.below(2500)
    return { name: `answers ${delayMs} ms late`, end: failChanges(world, { delayMs }, Infinity) }
  },
  (world, random) => {
    const name = random.pick(Object.keys(BACKEND_FAULTS))
    // The fault strikes once or twice. The name comes from the keys of the same table, so the
    // empty fallback only satisfies the type.
    return { name, end: failChanges(world, BACKEND_FAULTS[name] ?? {}, 1 + random.below(2)) }
  },
  ({ app }, random) => {
    const { conduct } = app.backend.store.of(scriptedAgent)
    // The chance is drawn anew at each call of this function, not once for the whole trouble.
    conduct.breaksWith = () => random.chance(0.1)
    return { name: "breaks in the agent's line", end: () => delete conduct.breaksWith }
  },
  ({ imapLine }, random) => {
    // A limit of 0 to 19,999 bytes can fall in the middle of an answer.
    const bytes = random.below(20_000)
    imapLine.cutAfter(bytes)
    return { name: `IMAP lines cut after ${bytes} bytes`, end: () => imapLine.cutAfter(Infinity) }
  },
  ({ servers }, random) => {
    const stage = random.pick(SMTP_STAGES)
    // "receipt" is never refused: a server that accepts a message and then reports an error rightly gets it
    // again.
    const refusals = stage === 'receipt' ? [] : [{ reply: '451 4.3.0 Try again later' } as const]
    const fault = random.pick(['drop', { delayMs: 1500 }, ...refusals] as const)
    servers.smtp.fail(stage, fault, 1)
    // Yields names such as "SMTP drop at login" or "SMTP 1500 at data", where 1500 is the delay in
    // milliseconds.
    return { name: `SMTP ${typeof fault === 'string' ? fault : Object.values(fault)[0]} at ${stage}` }
  },
  world => ({ name: 'no network', end: cutNetwork(world) }),
]

/** Starts up to two random failures. */
export const startTroubles = (world: World, random: SeededRandom) => {
  // Draws zero, one or two troubles. The same kind can be drawn twice.
  const troubles = Array.from({ length: random.below(3) }, () => random.pick(TROUBLES)(world, random))
  return {
    names: troubles.map(({ name }) => name).join(', ') || 'no trouble',
    end(): void {
      for (const { end } of troubles) end?.()
    },
  }
}
