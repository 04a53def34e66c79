/*
 * Fetches a file over HTTP and follows redirects by hand, one request per round. Before each
 * request the address is checked and the cookie is decided anew from the full headers, so a
 * redirect to another origin loses it and one back to the first origin gets it again. An answer of
 * status 200 is handed over with its body unread.
 */
import type { Response } from 'undici'
import { isLoopbackAddress } from '../network/online-state.ts'
import { failureOf, UpdaterError } from './updater-errors.ts'
import type { SendUpdateRequest, UpdaterEvents } from './updater-types.ts'

export type UpdateRequest = Readonly<{
  address: string
  /** The only origin that gets the cookie. */
  cookieOrigin: string
  headers: Readonly<Record<string, string>>
  signal: AbortSignal
}>

const REDIRECTS = [301, 302, 303, 307, 308]
const MOST_REDIRECTS = 5

/** Requests a file. Resolves with an answer of status 200 whose body is still to come. Everything else is an error. */
export const requestUpdate = async (
  request: UpdateRequest,
  send: SendUpdateRequest,
  report: (...details: UpdaterEvents['responseReceived']) => void,
): Promise<Response> => {
  let address = request.address
  // The first request is round 0, so five redirects are followed with six requests, and a sixth
  // redirect ends the loop.
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects += 1) {
    const url = URL.parse(address)
    if (!url || !isSafe(url)) throw new UpdaterError('The update lies at an address that is not safe')
    const headers = url.origin === request.cookieOrigin ? request.headers : withoutCookie(request.headers)
    const response = await send(url.href, { headers, signal: request.signal, redirect: 'manual' }).catch(
      error => {
        throw failureOf('The update server cannot be reached', error)
      },
    )
    report({ status: response.status, headers: Object.fromEntries(response.headers) })
    if (response.status === 200) return response
    // An unread body would keep its connection occupied while the next request is made.
    await response.body?.cancel()
    const next = response.headers.get('location')
    if (!REDIRECTS.includes(response.status) || !next)
      throw new UpdaterError(`The update server answered with HTTP status ${response.status}`)
    // A location may be relative, so it is resolved against the address that was just asked.
    address = URL.parse(next, url)?.href ?? ''
  }
  throw new UpdaterError('The update server redirects without an end')
}

/** Whether nobody can listen in: over HTTPS, or between this machine and itself. */
const isSafe = ({ protocol, href }: URL): boolean =>
  protocol === 'https:' || (protocol === 'http:' && isLoopbackAddress(href))

/**
 * Header names ignore case, so `Cookie` has to go as well as `cookie`.
 */
const withoutCookie = (headers: UpdateRequest['headers']): UpdateRequest['headers'] =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'cookie'))
