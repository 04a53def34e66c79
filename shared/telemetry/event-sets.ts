/** Failures of requests. The same one, happening again, raises a counter instead of adding an event. */
export const AGGREGATED_EVENTS: ReadonlySet<string> = new Set([
  'error_http_status',
  'error_http_timeout',
  'error_http_network',
  'error_network_offline',
])

/** Given up first when too many events wait. */
export const EVICTABLE_FIRST: ReadonlySet<string> = new Set(AGGREGATED_EVENTS)

/** What the backend takes from someone who is not signed in. */
export const ANONYMOUS_OK_EVENTS: ReadonlySet<string> = new Set(['app_installed'])
