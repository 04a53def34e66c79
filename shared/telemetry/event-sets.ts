/** Failures of requests. A repeated one raises a counter instead of adding an event. */
export const AGGREGATED_EVENTS: ReadonlySet<string> = new Set([
  'error_http_status',
  'error_http_timeout',
  'error_http_network',
  'error_network_offline',
])

/** Events that are dropped first when too many are waiting. */
export const EVICTABLE_FIRST: ReadonlySet<string> = new Set(AGGREGATED_EVENTS)

/** Events that the backend accepts from somebody who is not signed in. */
export const ANONYMOUS_OK_EVENTS: ReadonlySet<string> = new Set(['app_installed'])
