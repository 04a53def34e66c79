import { messageOf } from '#shared/outside-values.ts'
import { VURaziError } from './errors.ts'
import { redactText, redactUrlForLog } from './redact-url.ts'

type RequestName = Readonly<{ method: string; url: string }>

/**
 * The codes of failures that may pass soon: the server has refused the connection, has closed it, or could not be
 * reached. Time-outs and bad certificates are not among them.
 */
const TRANSIENT_CODES: ReadonlySet<unknown> = new Set([
  'ECONNRESET',
  'ECONNREFUSED',
  'EPIPE',
  'UND_ERR_SOCKET',
  'ENETUNREACH',
  'ENETDOWN',
  'EHOSTUNREACH',
  'EAI_AGAIN',
])

export const offlineError = ({ method, url }: RequestName): VURaziError =>
  new VURaziError('NetworkOffline', `Network offline: ${method} ${redactUrlForLog(url)}`, {
    code: 'EOFFLINE',
    method,
    url,
  })

export const timeoutError = ({ method, url }: RequestName, timeout: number, cause: unknown): VURaziError =>
  new VURaziError('ConnectionTimeout', `Timeout after ${timeout}ms: ${method} ${redactUrlForLog(url)}`, {
    code: 'ETIMEDOUT',
    method,
    url,
    timeout,
    cause,
  })

export const networkError = ({ method, url }: RequestName, cause: unknown): VURaziError => {
  const reason = describeFailure(cause)
  return new VURaziError('NetworkError', `Network error: ${method} ${redactUrlForLog(url)}: ${reason}`, {
    code: 'ENETWORK',
    method,
    url,
    cause,
  })
}

export const isTransient = ({ errorCode, cause }: VURaziError): boolean =>
  errorCode === 'NetworkError' && TRANSIENT_CODES.has(codeOf(innermostCause(cause)))

/**
 * Describes the innermost cause, such as "connect ECONNREFUSED 127.0.0.1:443". Callers use it to tell how far the
 * request got.
 */
export const describeFailure = (failure: unknown): string => {
  const cause = innermostCause(failure)
  const code = codeOf(cause)
  const message = messageOf(cause)
  return redactText(code === undefined || message.includes(code) ? message : `${code} ${message}`.trim())
}

/** Describes a failure in one word, so that equal failures can be counted in the usage events. */
export const shortFailure = (failure: unknown): string =>
  codeOf(innermostCause(failure)) ?? describeFailure(failure).slice(0, 100)

const innermostCause = (failure: unknown): unknown => {
  let cause = failure
  while (cause instanceof Error && cause.cause instanceof Error) cause = cause.cause
  return cause
}

const codeOf = (cause: unknown): string | undefined =>
  cause instanceof Error && 'code' in cause && typeof cause.code === 'string' ? cause.code : undefined
