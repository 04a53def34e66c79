// Finds the proxy for an address. The browser knows it, but does not report it.

import { BlockList, connect, isIP } from 'node:net'
import type { MessageBus } from '../system/message-bus.ts'
import { isLoopbackAddress } from './online-state.ts'
import { type ProxySettings, readDesktopProxies, readProxyVariables } from './proxy-settings.ts'

/**
 * Returns the proxies in the form of a proxy auto-config script: "DIRECT", or "PROXY host:port; SOCKS5 host:port".
 * Rejects when the system does not answer within a few seconds.
 */
export type ProxyResolver = (address: string) => Promise<string>

export type ProxySources = Readonly<{
  variables: Readonly<Record<string, string | undefined>>
  sessionBus: MessageBus
  readSettings?: () => Promise<ProxySettings>
}>

/** The logins by host and port. They are not part of the answers, which are logged. */
const logins = new Map<string, string>()

/** Returns what comes before the host in the address of a proxy with a password: "name:password@", or an empty text. */
export const proxyLoginOf = (hostAndPort: string): string => logins.get(hostAndPort) ?? ''

/**
 * How long an answer is kept. Many requests come at once, and a user who changes the proxy does not notice half a
 * minute.
 */
const KEEP_MS = 30_000
const TIMEOUT_MS = 2000
const DIRECT = 'DIRECT'

export const createProxyResolver = (sources: ProxySources): ProxyResolver => {
  const { variables, sessionBus, readSettings = readDesktopProxies } = sources
  const fromVariables = readProxyVariables(variables)
  const kept = new Map<string, Readonly<{ answer: Promise<string>; until: number }>>()
  /** Proxies that did not answer last time. Each lookup tries them again, but does not wait. */
  const silentProxies = new Set<string>()

  const isReachable = async (proxy: string): Promise<boolean> => {
    const isKnownSilent = silentProxies.has(proxy)
    const answers = isReachableProxy(proxy).then(isThere => {
      if (!isThere) silentProxies.add(proxy)
      // The user may be back in the office, where there may be no other way.
      else if (silentProxies.delete(proxy)) kept.clear()
      return isThere
    })
    return !isKnownSilent && answers
  }

  /**
   * Removes proxies that cannot be reached. The first of several is often that of an office, which answers neither at
   * home nor without the VPN.
   */
  const skipUnreachable = async (answer: string): Promise<string> => {
    const ways = answer.split('; ')
    while (ways[1] && !(await isReachable(ways[0] ?? ''))) ways.shift()
    return ways.join('; ')
  }

  const askDesktop = async (url: URL): Promise<string> =>
    (await askPortal(sessionBus, url)) ?? answerFrom(await readSettings(), url)

  return async address => {
    const url = new URL(address)
    if (isLoopbackAddress(address)) return DIRECT
    if (fromVariables) return answerFrom(fromVariables, url)
    const origin = `${url.protocol}//${url.host}`
    const known = kept.get(origin)
    if (known && known.until > performance.now()) return known.answer
    const answer = askDesktop(url).then(skipUnreachable)
    kept.set(origin, { answer, until: performance.now() + KEEP_MS })
    answer.catch(() => kept.delete(origin))
    return answer
  }
}

/** Asks the desktop, whose answer also follows the user's auto-config script. */
const askPortal = async (sessionBus: MessageBus, url: URL): Promise<string | undefined> => {
  const portal = {
    destination: 'org.freedesktop.portal.Desktop',
    path: '/org/freedesktop/portal/desktop',
    interface: 'org.freedesktop.portal.ProxyResolver',
  }
  try {
    const lookup = { ...portal, member: 'Lookup', signature: 's', body: [url.origin], timeoutMs: TIMEOUT_MS }
    const [proxies] = await sessionBus.call(lookup)
    return Array.isArray(proxies) ? proxies.map(entryOf).join('; ') || DIRECT : undefined
  } catch {
    return undefined
  }
}

const isReachableProxy = async (entry: string): Promise<boolean> => {
  const [, host, port] = /^\S+ \[?(.+?)\]?:(\d+)$/.exec(entry) ?? []
  if (!host) return true
  const socket = connect({ host, port: Number(port), timeout: TIMEOUT_MS })
  const { promise, resolve } = Promise.withResolvers<boolean>()
  socket.once('connect', () => resolve(true))
  for (const failure of ['error', 'timeout']) socket.once(failure, () => resolve(false))
  return promise.finally(() => socket.destroy())
}

const answerFrom = (settings: ProxySettings, url: URL): string => {
  if (settings.bypass.some(rule => matches(rule, url))) return DIRECT
  const proxy = (url.protocol === 'http:' ? settings.http : settings.https) ?? settings.all
  return proxy ? entryOf(proxy) : DIRECT
}

const KEYWORDS: Readonly<Record<string, readonly [keyword: string, usualPort: number]>> = {
  'http:': ['PROXY', 80],
  'https:': ['HTTPS', 443],
  'socks:': ['SOCKS5', 1080],
  'socks5:': ['SOCKS5', 1080],
  'socks5h:': ['SOCKS5', 1080],
  'socks4:': ['SOCKS4', 1080],
  'socks4a:': ['SOCKS4', 1080],
}

const entryOf = (proxy: string): string => {
  const url = URL.parse(proxy.includes('://') ? proxy : `http://${proxy}`)
  const [keyword, usualPort] = KEYWORDS[url?.protocol ?? ''] ?? []
  if (!url?.hostname || !keyword) return DIRECT
  const place = `${url.hostname}:${url.port || usualPort}`
  if (url.username) logins.set(place, `${url.username}:${url.password}@`)
  return `${keyword} ${place}`
}

const matches = (rule: string, url: URL): boolean => {
  const host = url.hostname.replace(/^\[|\]$/g, '')
  if (rule === '*') return true
  if (rule === '<local>') return !host.includes('.')
  const range = rule.match(/^([\da-f.:]+)\/(\d+)$/i)
  if (range) return isInRange(host, range[1] ?? '', Number(range[2]))
  const [, name = rule, port] = rule.toLowerCase().match(/^(?:\*?\.)?([^:]+)(?::(\d+))?$/) ?? []
  if (port && port !== (url.port || (url.protocol === 'https:' ? '443' : '80'))) return false
  if (!name.includes('*')) return host === name || host.endsWith(`.${name}`)
  // Windows writes whole networks as "10.*".
  return new RegExp(`^${RegExp.escape(name).replaceAll('\\*', '.*')}$`).test(host)
}

const isInRange = (host: string, start: string, bits: number): boolean => {
  const family = isIP(host) === 6 ? 'ipv6' : 'ipv4'
  if (isIP(host) === 0 || isIP(host) !== isIP(start)) return false
  const range = new BlockList()
  range.addSubnet(start, bits, family)
  return range.check(host, family)
}
