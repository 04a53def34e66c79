export type VURaziErrorCode = 'NetworkOffline' | 'ConnectionTimeout' | 'NetworkError' | 'HttpStatusError'

type VURaziErrorFields = Readonly<{
  /** A short text that the UI and several services check, such as "ETIMEDOUT" or "HTTP_503". */
  code: string
  method?: string
  url?: string
  /** The HTTP status of an `HttpStatusError`. */
  status?: number
  /** The deadline in milliseconds of a `ConnectionTimeout`. */
  timeout?: number
  cause?: unknown
}>

/** The error of failed requests. A service decides itself whether an HTTP status counts as one. */
export class VURaziError extends Error {
  override readonly name = 'VURaziError'
  readonly errorCode: VURaziErrorCode
  readonly code: string
  readonly method: string | undefined
  readonly url: string | undefined
  readonly status: number | undefined
  readonly timeout: number | undefined

  constructor(errorCode: VURaziErrorCode, message: string, fields: VURaziErrorFields) {
    super(message, 'cause' in fields ? { cause: fields.cause } : undefined)
    this.errorCode = errorCode
    this.code = fields.code
    this.method = fields.method
    this.url = fields.url
    this.status = fields.status
    this.timeout = fields.timeout
  }

  get originalError(): unknown {
    return this.cause
  }
}

/** The error of a request that its caller has aborted. It is never reported as a failure. */
export const abortedByCaller = (): DOMException => new DOMException('Request aborted by caller', 'AbortError')

const TRANSIENT_CODES: ReadonlySet<string> = new Set(['EOFFLINE', 'ENETWORK', 'ETIMEDOUT'])

/** Whether the request may succeed later. */
export const isTransientError = (error: unknown): boolean => {
  if (!(error instanceof VURaziError)) return false
  const { code, status = 0 } = error
  return TRANSIENT_CODES.has(code) || status === 429 || (status >= 500 && status < 600)
}
