import { Agent, type Dispatcher, ProxyAgent } from 'undici'
import type { ProxyResolver } from '#platform/network/proxy.ts'
import { getLogger } from '../logger.ts'

// No time-out of the library: a stream may be silent for as long as it likes, and every other request has a deadline.
// One request a connection, so that a lost one costs no other request and its error names the cause.
const OPTIONS = { headersTimeout: 0, bodyTimeout: 0, connectTimeout: 0, allowH2: false }

const PROXY_SCHEMES: ReadonlyMap<string, string> = new Map([
  ['PROXY', 'http'],
  ['HTTPS', 'https'],
  ['SOCKS5', 'socks5'],
])

const direct = new Agent(OPTIONS)
const throughProxies = new Map<string, Dispatcher>()
let resolveProxy: ProxyResolver | undefined

/** Until the start has installed one, requests go straight to their server. */
export const setProxyResolver = (resolver: ProxyResolver): void => {
  resolveProxy = resolver
}

export const connectionsFor = async (address: string): Promise<Dispatcher> => {
  try {
    const answer = (await resolveProxy?.(address)) ?? ''
    for (const entry of answer.split(';')) {
      const [kind = '', host = ''] = entry.trim().split(/\s+/)
      if (kind === 'DIRECT') return direct
      const scheme = PROXY_SCHEMES.get(kind)
      if (scheme) return proxyConnections(`${scheme}://${host}`)
    }
  } catch (error) {
    getLogger('main').warn('[HTTP] proxy unknown, connecting directly', error)
  }
  return direct
}

const proxyConnections = (uri: string): Dispatcher => {
  const known = throughProxies.get(uri) ?? new ProxyAgent({ ...OPTIONS, uri })
  throughProxies.set(uri, known)
  return known
}
