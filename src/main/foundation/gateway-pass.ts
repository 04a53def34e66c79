// Gets the short-lived pass without which the backend's gateway refuses requests that do not come from a browser. A
// missing pass never fails a request: it is sent without one, and the gateway decides.

import type { RequestSettings, SendRequest } from './http/transport.ts'
import { LOGIN_ENDPOINTS } from './login-endpoints.ts'
import { unlessAborted } from './unless-aborted.ts'

type Applicant = Readonly<{ origin: string; sessionCookie: string }>

const PASS_HEADER = 'X-Viriroro-Native-Pass'
const PASS_PATH = '/api/native-waf/pass'
/** The path of the agent's sandbox for sockets. */
export const SANDBOX_SOCKET_PATH = '/ws/strovane_sandbox/v1'
const PASS_PATTERN = /^\d{10}-[\w-]{43}$/
const PASS_LIFE_MS = 240_000
const MISS_LIFE_MS = 15_000
const REQUEST_TIMEOUT_MS = 5000
const LONGEST_ANSWER_BYTES = 4096

const GATEWAY_HOSTS: ReadonlySet<string> = new Set(
  LOGIN_ENDPOINTS.flatMap(endpoint => Object.values(endpoint.origins))
    .filter(origin => origin.startsWith('https:'))
    .map(origin => new URL(origin).hostname),
)

export class NativeWaf {
  #subject = ''
  /** Increases with each reset. A pass that was requested before belongs to another origin, session or sign-in. */
  #generation = 0
  #pass: string | undefined
  #validUntilMs = 0
  #pending: Promise<void> | undefined

  /**
   * Returns the settings of a request, with the pass if it may carry one. Fails only when its own signal is aborted.
   */
  async prepare<Settings extends RequestSettings>(
    url: string,
    settings: Settings,
    send: SendRequest,
  ): Promise<Settings> {
    const headers = new Headers(settings.headers)
    headers.delete(PASS_HEADER)
    const applicant = applicantOf(url, headers)
    if (!applicant) return { ...settings, headers: Object.fromEntries(headers) }

    settings.signal?.throwIfAborted()
    this.#useSubject(`${applicant.origin}|${applicant.sessionCookie}`)
    const generation = this.#generation
    const leftMs = this.#validUntilMs - Date.now()
    // If more than a whole life is left, the clock was set back. The gateway's clock was not.
    if (leftMs <= 0 || leftMs > PASS_LIFE_MS) {
      this.#pending ??= this.#renew(applicant, headers, send)
      await unlessAborted(this.#pending, settings.signal)
    }
    if (generation === this.#generation && this.#pass) headers.set(PASS_HEADER, this.#pass)
    const redirect = settings.redirect === 'manual' ? 'manual' : 'error'
    return { ...settings, headers: Object.fromEntries(headers), redirect }
  }

  /** Forgets the pass, also one that is still being requested. */
  clear(): void {
    this.#generation += 1
    this.#subject = ''
    this.#pass = undefined
    this.#validUntilMs = 0
    this.#pending = undefined
  }

  #useSubject(subject: string): void {
    if (subject === this.#subject) return
    this.clear()
    this.#subject = subject
  }

  async #renew(applicant: Applicant, headers: Headers, send: SendRequest): Promise<void> {
    const generation = this.#generation
    const pass = await requestPass(applicant, headers, send)
    if (generation !== this.#generation) return
    this.#pass = pass
    this.#validUntilMs = Date.now() + (pass ? PASS_LIFE_MS : MISS_LIFE_MS)
    this.#pending = undefined
  }
}

/**
 * Returns the origin and session of a request that may carry a pass. That needs exactly one session, and an address
 * that only the backend can answer.
 */
const applicantOf = (address: string, headers: Headers): Applicant | undefined => {
  const url = URL.parse(address)
  if (url?.protocol !== 'https:' || url.port || url.username || url.password) return undefined
  if (!GATEWAY_HOSTS.has(url.hostname) || url.pathname === PASS_PATH) return undefined
  if (!url.pathname.startsWith('/api/') && url.pathname !== SANDBOX_SOCKET_PATH) return undefined
  const cookies = (headers.get('Cookie') ?? '').split(';').map(cookie => cookie.trim())
  const [sessionCookie, ...others] = cookies.filter(cookie => cookie.startsWith('session_id='))
  if (!sessionCookie || others.length > 0 || !/^session_id=[\w.:-]+$/.test(sessionCookie)) return undefined
  return { origin: url.origin, sessionCookie }
}

const requestPass = async (
  { origin, sessionCookie }: Applicant,
  headers: Headers,
  send: SendRequest,
): Promise<string | undefined> => {
  const isForwarded = (name: string) => /^(user-agent|x-route-identifier|vx-.*)$/.test(name)
  try {
    const answer = await send(origin + PASS_PATH, {
      method: 'POST',
      headers: {
        ...Object.fromEntries([...headers].filter(([name]) => isForwarded(name))),
        cookie: sessionCookie,
      },
      redirect: 'error',
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    })
    if (!answer.ok || !answer.body) {
      await answer.body?.cancel()
      return undefined
    }
    const text = await readShortText(answer.body)
    const token: unknown = text === undefined ? undefined : JSON.parse(text)?.data?.token
    return typeof token === 'string' && PASS_PATTERN.test(token) ? token : undefined
  } catch {
    // A missing network, a late answer and an unreadable one all count as no pass.
    return undefined
  }
}

const readShortText = async (body: AsyncIterable<Uint8Array>): Promise<string | undefined> => {
  const pieces: Uint8Array[] = []
  let length = 0
  for await (const piece of body) {
    length += piece.length
    if (length > LONGEST_ANSWER_BYTES) return undefined
    pieces.push(piece)
  }
  return Buffer.concat(pieces).toString()
}

export const nativeWaf = new NativeWaf()
