// Opens the agent's home while the clock stands still, with a main process that answers as the test says.

import { createPinia, disposePinia, setActivePinia } from 'pinia'
import { vi } from 'vitest'
import { effectScope, proxyRefs, toRefs } from 'vue'
import { createPageApi } from '#bridge/page-api.ts'
import { coldStart } from '#renderer/agent/home/feed/cold-start.ts'
import { coldStartTexts } from '#renderer/agent/home/feed/cold-start-texts.ts'
import { createFeedContext } from '#renderer/agent/home/feed/context.ts'
import { feedClock } from '#renderer/agent/home/feed/feed-clock.ts'
import { lifecycle } from '#renderer/agent/home/feed/lifecycle.ts'
import { listState } from '#renderer/agent/home/feed/list-state.ts'
import { meetings } from '#renderer/agent/home/feed/meetings.ts'
import { navigation } from '#renderer/agent/home/feed/navigation.ts'
import { rowTexts } from '#renderer/agent/home/feed/row-texts.ts'
import { sections } from '#renderer/agent/home/feed/sections.ts'
import { subgroups } from '#renderer/agent/home/feed/subgroups.ts'
import { joinActions } from '#renderer/core/join-actions.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { afterUse } from '../after-use.ts'
import { createMemoryHost } from '../memory-host.ts'
import { createMemoryStorage } from '../memory-storage.ts'

/**
 * Puts the home's feed together from its groups of actions and answers its bridge calls from a
 * table of operation names. The time zone, clock, storage, bridge and Pinia are all in place
 * before the feed is created, so its set-up already sees them. Each call is logged before it is
 * answered, and a test drains that log between steps. Timers fire as the test moves the clock on.
 */
type Options = Readonly<{
  now: string
  zone?: string
  /** Maps an operation's name to its answer, or to a function that returns one. All other operations fail. */
  answers?: Readonly<Record<string, unknown>>
}>

/**
 * An answer is given under its operation's name alone, so it applies in whichever of these
 * namespaces has that operation.
 */
const NAMESPACES = ['nativeAgent', 'emailBrain', 'mail', 'calendar', 'tracking']
const IDENTITY = { dorovId: 'ada', primaryEmail: 'ada@example.com', hasAccess: true, hasPersona: true }

/** Leaves out the preview, which only a page can draw. */
const joinWithoutPreview = () => {
  const feed = createFeedContext()
  const actions = joinActions(feed, [
    sections,
    listState,
    rowTexts,
    subgroups,
    navigation,
    meetings,
    feedClock,
    coldStart,
    coldStartTexts,
    lifecycle,
  ])
  // `toRefs` keeps each field tied to the feed's state, and `proxyRefs` lets a test read and set
  // it without `.value`.
  return proxyRefs({ ...toRefs(feed.state), ...actions, shell: feed.shell })
}

export const openHeldHome = ({ now, zone = 'UTC', answers = {} }: Options) => {
  vi.stubEnv('TZ', zone)
  vi.useFakeTimers({ now: new Date(now) })
  vi.stubGlobal('localStorage', createMemoryStorage())
  const calls: string[] = []
  // The test's answers come last, so they replace these defaults.
  const given: Readonly<Record<string, unknown>> = {
    homeIdentity: IDENTITY,
    listEventsCached: { events: [] },
    ...answers,
  }
  const { host, push } = createMemoryHost(async channel => {
    const name = Object.keys(given).find(operation =>
      NAMESPACES.some(namespace => channelOf(namespace, operation) === channel),
    )
    // An operation without an answer is logged under its whole channel.
    calls.push(name ?? channel)
    const answer = name && given[name]
    // A function is called anew for each request, so it can change its answer or hold it back with
    // a promise.
    const data = typeof answer === 'function' ? await answer() : answer
    // Only undefined means a refusal. An answer of null or false is a success with that value.
    return data === undefined ? { success: false, error: { message: 'refused' } } : { success: true, data }
  })
  vi.stubGlobal(BRIDGE_GLOBAL, createPageApi(host))
  const pinia = createPinia()
  setActivePinia(pinia)
  const scope = effectScope()
  const home = scope.run(joinWithoutPreview)
  if (!home) throw new Error('The scope has ended')
  afterUse(() => {
    // The feed is disposed of first, while the fake timers and the stubbed bridge that it uses are
    // still there.
    home.dispose()
    scope.stop()
    disposePinia(pinia)
    vi.useRealTimers()
    vi.unstubAllEnvs()
    vi.unstubAllGlobals()
  })
  return {
    home,
    push,
    /** Returns the names of the operations that were called since the last time. */
    takeCalls: (): readonly string[] => calls.splice(0),
    // Also lets promises settle between the timers, so 1.5 seconds runs what is due within 1500 ms
    // along with its follow-ups.
    wait: (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000),
  }
}
