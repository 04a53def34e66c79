/**
 * Reduces a failure of unknown shape to one of eight coarse classes. A numeric status of 400 or
 * more decides first, then a known code, then words in the message, and 'unknown' is what remains.
 * Each stage returns undefined to pass the decision on, so their order is the precedence.
 */
export type TelemetryErrorClass =
  'auth' | 'conflict' | 'rate_limited' | 'server_5xx' | 'client' | 'offline' | 'network' | 'unknown'

/**
 * Keys must be lower case, because the code is lowered before the lookup. A Map has no inherited
 * keys, so the code 'constructor' finds nothing.
 */
const CLASS_BY_CODE: ReadonlyMap<string, TelemetryErrorClass> = new Map([
  ['auth', 'auth'],
  ['unauthorized', 'auth'],
  ['rate_limited', 'rate_limited'],
  ['conflict', 'conflict'],
  ['offline', 'offline'],
  ['network', 'network'],
])

/** The first match counts: a network error that says "offline" means being offline. */
const CLASS_BY_WORDS = [
  [/offline/, 'offline'],
  [/network|econnrefused|enotfound|etimedout|socket hang up|fetch failed|timeout|timed out/, 'network'],
  [/unauthorized|forbidden/, 'auth'],
  [/rate limit|too many requests/, 'rate_limited'],
] as const

/** Classifies a failure, whoever reports it and in whatever form. */
export const classifyTelemetryError = (error: unknown): TelemetryErrorClass => {
  const { httpStatus, status, code }: FailureFields = typeof error === 'object' && error ? error : {}
  return (
    classOfStatus(httpStatus ?? status) ??
    (typeof code === 'string' ? CLASS_BY_CODE.get(code.toLowerCase()) : undefined) ??
    classOfMessage(error)
  )
}

type FailureFields = { httpStatus?: unknown; status?: unknown; code?: unknown }

const classOfStatus = (status: unknown): TelemetryErrorClass | undefined => {
  // The negated comparison also turns away NaN, which would otherwise end up as 'client'.
  if (typeof status !== 'number' || !(status >= 400)) return undefined
  if (status === 401 || status === 403) return 'auth'
  if (status === 409) return 'conflict'
  if (status === 429) return 'rate_limited'
  return status >= 500 ? 'server_5xx' : 'client'
}

const classOfMessage = (error: unknown): TelemetryErrorClass => {
  // A plain object with a message is not an Error, so it ends as 'unknown'.
  const message = error instanceof Error ? error.message : error
  if (typeof message !== 'string') return 'unknown'
  const words = message.toLowerCase()
  return CLASS_BY_WORDS.find(([pattern]) => pattern.test(words))?.[1] ?? 'unknown'
}
