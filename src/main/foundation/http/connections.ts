import type { Dispatcher } from 'undici'
import { type ProxyResolver, proxyLoginOf } from '#platform/network/proxy.ts'
import { getLogger } from '../logger.ts'
import { authorityOf, listProxies, type ProxyEntry } from '../proxy-answer.ts'

// Without time-outs of the library: a stream may be silent for any time, and every other request has its own deadline.
// Without HTTP/2, so that a lost connection affects only one request and its error names the cause.
const OPTIONS = { headersTimeout: 0, bodyTimeout: 0, connectTimeout: 0, allowH2: false }

let direct: Dispatcher | undefined
const throughProxies = new Map<string, Dispatcher>()
let resolveProxy: ProxyResolver | undefined

/** Until a resolver is set during the start, requests are sent directly. */
export const setProxyResolver = (resolver: ProxyResolver): void => {
  resolveProxy = resolver
}

/** Returns the system's answer on how to reach an address. */
export const askForProxy: ProxyResolver = async address => (await resolveProxy?.(address)) ?? 'DIRECT'

/** Returns the proxy's address, with the login from the settings. */
export const proxyAddressOf = (proxy: ProxyEntry, scheme: string = proxy.kind): string => {
  const authority = authorityOf(proxy)
  return `${scheme}://${proxyLoginOf(authority)}${authority}`
}

export const connectionsFor = async (address: string): Promise<Dispatcher> => {
  const { Agent, ProxyAgent } = await import('undici')
  try {
    // The library does not support SOCKS4.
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
