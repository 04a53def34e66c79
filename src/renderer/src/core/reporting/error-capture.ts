// Catches every error that nobody has handled: of components, of rejected promises, and all others. Each is logged and
// reported with the place where it happened; the last ones go along when the user sends feedback.

import type { App } from 'vue'
import { maskPrivateWords } from '#shared/telemetry/private-words.ts'
import type { RecentError, RendererContext } from '#shared/types/feedback.ts'
import { getLogger } from '../logger.ts'
import { formatResizeObserverActivity, recentResizeObserverActivity } from '../perf/resize-observers.ts'
import { usedHeapMb } from '../perf/used-heap.ts'
import { track } from '../telemetry/use-tracking.ts'
import { describeError, shortMessage, toText } from './error-words.ts'

const MAX_RECENT_ERRORS = 10

const log = getLogger('RendererError')

let recentErrors: readonly RecentError[] = []
let isRemembering = false
let surfaceProvider: (() => string | null | undefined) | undefined

/** Sets the function that names the part of the UI on the screen. The newest one counts. */
export const setErrorSurfaceProvider = (provider: () => string | null | undefined): void => {
  surfaceProvider = provider
}

/** Describes the state of this window for feedback and crash reports. `overrides` is what the caller knows better. */
export const collectRendererContext = <Overrides extends object>(
  overrides: Overrides,
): RendererContext & Overrides => ({
  route: location.hash || location.pathname || '/',
  recentErrors,
  memoryMB: usedHeapMb() ?? 0,
  windowSize: { w: innerWidth, h: innerHeight },
  ...overrides,
})

/** Remembers errors for feedback. Runs first in every window, before anything can fail. */
export const installRendererErrorListeners = (): void => {
  if (isRemembering) return
  isRemembering = true
  window.addEventListener('error', event => {
    const message = event.message || 'Unknown error'
    const source = fileOf(event) || 'unknown'
    const line = event.lineno
    recordRecentError({ message, source, line, ts: Date.now() })
    track('error_renderer_exception', { message: shortMessage(message), source, line })
  })
  window.addEventListener('unhandledrejection', ({ reason }) => {
    const message = reason instanceof Error ? reason.message : toText(reason)
    recordRecentError({ message, source: 'unhandledrejection', ts: Date.now() })
    track('error_renderer_rejection', { message: shortMessage(message) })
  })
}

/**
 * Logs and reports errors of a window's components, and all others, with their details. Call it once in each window.
 */
export const installErrorHandlers = (app: App): void => {
  app.config.errorHandler = (error, instance, info) => {
    const component = instance?.$options.name ?? instance?.$options.__name ?? null
    const place = currentPlace()
    log.error(
      `[RendererError] component_error info:${info} component:${component ?? ''} ${formatPlace(place)}`,
      error,
    )
    track('error_renderer_component', { ...describeError(error), info, component, ...place })
  }
  window.addEventListener('unhandledrejection', ({ reason }) => {
    const place = currentPlace()
    log.error(`[RendererError] unhandled_rejection ${formatPlace(place)}`, reason)
    track('error_renderer_unhandled_rejection', { ...describeError(reason), ...place })
  })
  window.addEventListener('error', event => {
    const { error, message, lineno, colno } = event
    const source = fileOf(event)
    const place = currentPlace()
    const activity = /ResizeObserver loop/.test(message) ? busyResizeObservers() : null
    const position = `source:${source} line:${lineno || ''} column:${colno || ''}`
    const busy = activity ? ` ro_activity:${activity}` : ''
    log.error(`[RendererError] window_error ${position} ${formatPlace(place)}${busy}`, error ?? message)
    track('error_renderer_uncaught', {
      ...describeError(error ?? message),
      source: source || null,
      line: lineno || null,
      column: colno || null,
      ...place,
      ro_activity: activity,
    })
  })
}

/**
 * Returns the file of an error, without its query: an error outside any script names the page, whose address may tell
 * what the user looks at.
 */
const fileOf = ({ filename }: ErrorEvent): string => filename.replace(/[?#].*/s, '')

const recordRecentError = (error: RecentError): void => {
  const message = maskPrivateWords(error.message)
  recentErrors = [...recentErrors, { ...error, message }].slice(-MAX_RECENT_ERRORS)
}

type Place = Readonly<{ route: string; surface: string }>

const currentPlace = (): Place => ({
  route: location.hash.split('?', 1)[0] || '-',
  surface: currentSurface() || '-',
})

const currentSurface = (): string | null | undefined => {
  try {
    return surfaceProvider?.()
  } catch {
    return null
  }
}

const formatPlace = ({ route, surface }: Place): string => `route:${route} surface:${surface}`

const busyResizeObservers = (): string | null =>
  formatResizeObserverActivity(recentResizeObserverActivity()) || null
