// Searches for events on the device while the user types, and on the server once they pause. The watchers are
// synchronous: if they ran later, the timer of the old search could still fire.

import { useTimeoutFn } from '@vueuse/core'
import { computed, onScopeDispose, ref, shallowReactive, shallowRef, toRef, watch } from 'vue'
import type { CalendarSearchEventName, CalendarSearchReport } from '#shared/telemetry/calendar-events.ts'
import type {
  CalendarDeviceSearchResult,
  CalendarSearchParams,
  CalendarSearchResult,
  CalendarSearchScope,
} from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { type CalendarSearchHit, deviceOnlyHits, hasReadAll, mergeCalendarSearch } from './merge-results.ts'
import { buildCalendarSearchParams, defaultCalendarSearchRange } from './search-params.ts'

const LOCAL_SEARCH_DEBOUNCE_MS = 200
const SERVER_SEARCH_SETTLE_MS = 700
const AUTO_SERVER_SEARCH_MIN_LENGTH = 2

export type CalendarSearchView = Readonly<{
  /** The query and the dates that this view answers. */
  inputs: string
  /**
   * "device": the server has not answered yet. "device_fallback": the server has failed, or could not read any
   * calendar. "merged": the server's answer is included.
   */
  phase: 'device' | 'device_fallback' | 'merged'
  hits: readonly CalendarSearchHit[]
  response: CalendarSearchResult | null
  savedRange: CalendarDeviceSearchResult['savedRange']
}>

type DeviceStatus = 'idle' | 'pending' | 'done' | 'failed'
type ServerStatus = DeviceStatus | 'scheduled'

/** `result` is null when the search failed. */
type Answer<Result> = Readonly<{ inputs: string; eventChanges: number; result: Result }>

type Options = Readonly<{
  timezone: () => string
  scopes: () => readonly CalendarSearchScope[]
  /**
   * Counts the changes of events. An answer from before the latest change can contain deleted events and lack new
   * ones.
   */
  eventChanges: () => number
  search: (params: CalendarSearchParams) => Promise<IpcResult<CalendarSearchResult>>
  searchLocal: (params: CalendarSearchParams) => Promise<IpcResult<CalendarDeviceSearchResult>>
  track: (name: CalendarSearchEventName, report: CalendarSearchReport) => void
}>

/** The search ends with the effect scope in which it is called. */
export const useCalendarSearch = ({
  timezone,
  scopes,
  eventChanges,
  search,
  searchLocal,
  track,
}: Options) => {
  const query = ref('')
  const days = shallowReactive({ ...defaultCalendarSearchRange(timezone()) })
  const inputs = computed(() => JSON.stringify([query.value, days.from, days.through]))
  const params = computed(() => buildCalendarSearchParams(query.value, days, timezone(), scopes()))

  const localStatus = ref<DeviceStatus>('idle')
  const serverStatus = ref<ServerStatus>('idle')
  const view = shallowRef<CalendarSearchView | null>(null)
  let localAnswer: Answer<CalendarDeviceSearchResult> | null = null
  let serverAnswer: Answer<CalendarSearchResult | null> | null = null

  /** Numbers the requests. The answer of an older request is only reported to telemetry. */
  const generations = { device: 0, server: 0 }
  const deviceTimer = useTimeoutFn(() => runLocal(), LOCAL_SEARCH_DEBOUNCE_MS, { immediate: false })
  const serverTimer = useTimeoutFn(() => runServer('auto'), SERVER_SEARCH_SETTLE_MS, { immediate: false })

  /** Returns the answer if it belongs to the current inputs. */
  const current = <Given extends Answer<unknown>>(answer: Given | null): Given | null =>
    answer?.inputs === inputs.value ? answer : null
  const isUpToDate = (answer: Answer<unknown> | null): boolean => answer?.eventChanges === eventChanges()

  const supersede = (): void => {
    generations.device++
    generations.server++
    deviceTimer.stop()
    serverTimer.stop()
  }

  const invalidate = (): void => {
    supersede()
    localAnswer = null
    serverAnswer = null
    view.value = null
    localStatus.value = 'idle'
    serverStatus.value = 'idle'
  }

  /** Builds the view from the answers. The previous view stays until something has answered the current inputs. */
  const compose = (): void => {
    const [local, server] = [current(localAnswer), current(serverAnswer)]
    if (!params.value || !(local || server)) return
    const common = { inputs: inputs.value, savedRange: local?.result.savedRange ?? null }
    const events = local?.result.events ?? []
    const { scopes: searched, timezone: zone } = params.value
    if (server?.result) {
      const { hits, serverReadNothing } = mergeCalendarSearch(server.result, events, searched, zone)
      const phase = serverReadNothing ? 'device_fallback' : 'merged'
      view.value = { ...common, phase, hits, response: server.result }
    } else if (local) {
      const phase = server ? 'device_fallback' : 'device'
      view.value = { ...common, phase, hits: deviceOnlyHits(events, searched), response: null }
    } else if (localStatus.value === 'failed') view.value = null
  }

  const runLocal = async (): Promise<void> => {
    deviceTimer.stop()
    const asked = params.value
    if (!asked) return
    const askedAt = { inputs: inputs.value, eventChanges: eventChanges() }
    const generation = ++generations.device
    const startedAt = performance.now()
    const report = { calendar_count: asked.scopes.length, query_length: asked.query.length }
    localStatus.value = 'pending'
    track('calendar_search_local_started', report)
    const answer = await searchLocal(asked)
    const superseded = generation !== generations.device
    if (!superseded) {
      localStatus.value = answer.success ? 'done' : 'failed'
      if (answer.success) localAnswer = { ...askedAt, result: answer.data }
      compose()
    }
    if (!answer.success) {
      track('calendar_search_local_failed', { ...report, reason: 'ipc_error', superseded })
      return
    }
    track('calendar_search_local_succeeded', {
      ...report,
      result_count: answer.data.events.length,
      duration_ms: Math.round(performance.now() - startedAt),
      superseded,
    })
  }

  const runServer = async (trigger: 'auto' | 'submit'): Promise<void> => {
    serverTimer.stop()
    const asked = params.value
    if (!asked) return
    const askedAt = { inputs: inputs.value, eventChanges: eventChanges() }
    const generation = ++generations.server
    const startedAt = performance.now()
    const report = { calendar_count: asked.scopes.length, query_length: asked.query.length, trigger }
    serverStatus.value = 'pending'
    track('calendar_search_started', report)
    const answer = await search(asked)
    const superseded = generation !== generations.server
    if (!superseded) {
      serverStatus.value = answer.success ? 'done' : 'failed'
      serverAnswer = { ...askedAt, result: answer.success ? answer.data : null }
      compose()
    }
    const local = localAnswer?.inputs === askedAt.inputs ? localAnswer.result.events : null
    const outcome = { ...report, superseded, ...(local && { local_result_count: local.length }) }
    if (!answer.success) {
      track('calendar_search_failed', { ...outcome, reason: 'ipc_error' })
      return
    }
    const { events, readCoverage } = answer.data
    const merged =
      local && !superseded ? mergeCalendarSearch(answer.data, local, asked.scopes, asked.timezone) : null
    track('calendar_search_succeeded', {
      ...outcome,
      result_count: events.length,
      partial: !readCoverage.complete,
      duration_ms: Math.round(performance.now() - startedAt),
      ...(merged && { server_only_count: merged.serverOnlyCount, device_only_count: merged.deviceOnlyCount }),
    })
  }

  /**
   * Starts the timers of the searches that have not fully answered the current inputs since the last change of an
   * event.
   */
  const schedule = (): void => {
    deviceTimer.stop()
    serverTimer.stop()
    const [local, server] = [current(localAnswer), current(serverAnswer)]
    localStatus.value = local ? 'done' : 'idle'
    serverStatus.value = server ? (server.result ? 'done' : 'failed') : 'idle'
    compose()
    if (!params.value) return
    if (!isUpToDate(local)) deviceTimer.start()
    // An answer from a time without a network may still say that calendars could not be read.
    const isAnswered = isUpToDate(server) && server?.result && hasReadAll(server.result)
    if (isAnswered || (!server && params.value.query.length < AUTO_SERVER_SEARCH_MIN_LENGTH)) return
    serverStatus.value = 'scheduled'
    serverTimer.start()
  }

  watch(
    inputs,
    () => {
      supersede()
      schedule()
    },
    { flush: 'sync' },
  )
  watch(
    () => JSON.stringify([timezone(), scopes()]),
    () => {
      invalidate()
      schedule()
    },
    { flush: 'sync' },
  )
  onScopeDispose(invalidate)

  return {
    query,
    from: toRef(days, 'from'),
    through: toRef(days, 'through'),
    /** Null when the inputs cannot be searched. */
    params,
    view,
    /** The view belongs to earlier inputs. */
    stale: computed(() => view.value !== null && view.value.inputs !== inputs.value),
    busy: computed(() => serverStatus.value === 'pending'),
    /** No search has succeeded, and none is running. */
    error: computed(
      () => serverStatus.value === 'failed' && !['done', 'pending'].includes(localStatus.value),
    ),
    localStatus,
    serverStatus,

    /** Searches at once, even for a query that is too short for the automatic search. */
    async run(): Promise<void> {
      if (!params.value) return
      if (!current(localAnswer) && localStatus.value !== 'pending') void runLocal()
      await runServer('submit')
    },
    /** Ends running searches, and keeps the results found so far. */
    cancel(): void {
      supersede()
      if (localStatus.value === 'pending') localStatus.value = 'idle'
      if (serverStatus.value === 'pending' || serverStatus.value === 'scheduled') serverStatus.value = 'idle'
    },
    resume: schedule,
    /** Moves the default dates to today if the day has changed. Dates that have been searched stay. */
    refreshDefaultRange(): void {
      if (!query.value.trim() && !view.value) Object.assign(days, defaultCalendarSearchRange(timezone()))
    },
  }
}
