import type { Dispatcher } from 'undici'
import { type ProxyResolver, proxyLoginOf } from '#platform/network/proxy.ts'
import { getLogger } from '../logger.ts'
import { authorityOf, listProxies, type ProxyEntry } from '../proxy-answer.ts'

// No time-out of the library: a stream may be silent for as long as it likes, and every other request has a deadline.
// One request a connection, so that a lost one costs no other request and its error names the cause.
const OPTIONS = { headersTimeout: 0, bodyTimeout: 0, connectTimeout: 0, allowH2: false }

let direct: Dispatcher | undefined
const throughProxies = new Map<string, Dispatcher>()
let resolveProxy: ProxyResolver | undefined

/** Until the start has installed one, requests go straight to their server. */
export const setProxyResolver = (resolver: ProxyResolver): void => {
  resolveProxy = resolver
}

/** The system's own words on the way to an address. */
export const askForProxy: ProxyResolver = async address => (await resolveProxy?.(address)) ?? 'DIRECT'

/** With the password that the settings name for it. */
export const proxyAddressOf = (proxy: ProxyEntry, scheme: string = proxy.kind): string => {
  const authority = authorityOf(proxy)
  return `${scheme}://${proxyLoginOf(authority)}${authority}`
}

export const connectionsFor = async (address: string): Promise<Dispatcher> => {
  const { Agent, ProxyAgent } = await import('undici')
  try {
    // The library has no SOCKS4.
    const proxy = listProxies(await askForProxy(address)).find(({ kind }) => kind !== 'socks4')
    if (proxy) {
      const uri = proxyAddressOf(proxy)
      const connections = throughProxies.get(uri) ?? new ProxyAgent({ ...OPTIONS, uri })
      throughProxies.set(uri, connections)
      return connections
    }
  } catch (error) {
    getLogger('main').warn('[HTTP] proxy unknown, connecting directly', error)
  }
  direct ??= new Agent(OPTIONS)
  return direct
}
