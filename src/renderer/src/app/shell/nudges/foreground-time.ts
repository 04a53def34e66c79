// Reports how long the window was in the foreground, and for how long in each of its modes.

import { onScopeDispose, type Ref, watch } from 'vue'
import type { ShellMode } from '#renderer/core/shell-host.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { buildEvent, type TelemetryEvent } from '#shared/telemetry/build-event.ts'

type EndReason = 'hide_to_tray' | 'blur' | 'quit'
/** A mode of the signed-in window. Null where none shows, as at the login screen. */
type Module = string | null

const REPORTED_MODULES = ['mail', 'calendar', 'agent', 'brain', 'catch'] as const
const MIN_REPORTED_MS = 1000
const FOCUS_CHECK_MS = 500

/** Measures one period in the foreground after the other. `now` is in milliseconds. */
export const createForegroundTimer = (now: () => number, firstModule: Module) => {
  let module = firstModule
  let startedAt: number | null = null
  let sliceStartedAt = 0
  let dwellMs: ReadonlyMap<Module, number> = new Map()

  const closeSlice = (): void => {
    const endedAt = now()
    dwellMs = new Map(dwellMs).set(module, (dwellMs.get(module) ?? 0) + endedAt - sliceStartedAt)
    sliceStartedAt = endedAt
  }

  return {
    /** Starts a period, unless one is running. */
    start(): void {
      if (startedAt !== null) return
      dwellMs = new Map()
      startedAt = sliceStartedAt = now()
    },
    enter(next: Module): void {
      closeSlice()
      module = next
    },
    /** Ends the period and returns its event. Null when no period runs, and for one that is too short to count. */
    end(reason: EndReason): TelemetryEvent | null {
      if (startedAt === null) return null
      closeSlice()
      const durationMs = sliceStartedAt - startedAt
      startedAt = null
      if (durationMs < MIN_REPORTED_MS) return null
      const dwells = REPORTED_MODULES.map(name => [`${name}_ms`, Math.round(dwellMs.get(name) ?? 0)])
      return buildEvent('app', 'app_foreground_summary', {
        duration_ms: Math.round(durationMs),
        end_reason: reason,
        ...Object.fromEntries(dwells),
      })
    },
  }
}

type ForegroundSession = Readonly<{ enter(module: Module): void }>

let session: ForegroundSession | undefined

/** Starts the measurement, once for the whole life of the window. */
export const installForegroundSession = (firstModule: Module): ForegroundSession => {
  session ??= startSession(firstModule)
  return session
}

const startSession = (firstModule: Module): ForegroundSession => {
  const timer = createForegroundTimer(() => performance.now(), firstModule)
  const flush = (reason: EndReason): void => {
    const summary = timer.end(reason)
    if (summary) track(summary.name, summary.properties)
  }

  // No event tells that the focus leaves the window or comes back while one of its frames has it, so the page has to
  // check.
  let hadFocus = document.hasFocus()
  const checkFocus = (): void => {
    const hasFocus = document.hasFocus()
    if (hasFocus && !hadFocus) timer.start()
    else if (!hasFocus && hadFocus) flush('blur')
    hadFocus = hasFocus
  }
  setInterval(checkFocus, FOCUS_CHECK_MS)
  window.addEventListener('focus', checkFocus)
  window.addEventListener('pagehide', () => flush('quit'))
  document.addEventListener('visibilitychange', () =>
    document.hidden ? flush('hide_to_tray') : timer.start(),
  )
  timer.start()
  return timer
}

/** Follows the modes of the calling component. */
export const useForegroundTime = (activeMode: Readonly<Ref<ShellMode>>): void => {
  const { enter } = installForegroundSession(activeMode.value)
  watch(activeMode, enter, { immediate: true })
  onScopeDispose(() => enter(null))
}
