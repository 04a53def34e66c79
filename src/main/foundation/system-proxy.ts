// Lets sockets use the system's proxy, because they open their connections without the HTTP client. Also classifies why
// a connection has failed.

import type { Agent } from 'node:http'
import type { Log } from '#shared/types/log.ts'
import { askForProxy, proxyAddressOf } from './http/connections.ts'
import { parsePacResult } from './proxy-answer.ts'
import { DEFAULT_MOJO_DEADLINE_MS, withMojoDeadline } from './runtime-deadline.ts'
import { type SocketSurface, TransportTelemetry } from './transport-telemetry.ts'

export type ProxyStatus = 'proxy' | 'direct' | 'resolve_failed'

export type ProxyLookup = Readonly<{
  /** Undefined for a direct connection. */
  agent?: Agent
  status: ProxyStatus
}>

export type SocketFailure = 'tls' | 'proxy_auth' | 'auth' | 'server' | 'network'

/** Never rejects: when the proxy cannot be found out, a direct connection is tried. */
export const resolveSystemProxyAgent = async (
  targetUrl: string,
  log: Log,
  tag: string,
  surface: SocketSurface,
  deadlineMs = DEFAULT_MOJO_DEADLINE_MS,
): Promise<ProxyLookup> => {
  try {
    const answer = await withMojoDeadline(askForProxy(targetUrl), deadlineMs, 'resolveProxy')
    const agent = await proxyAgentFromPac(answer)
    log.info(`${tag} proxy resolved`, {
      viaProxy: agent ? 'yes' : 'no',
      pac: answer.trim().replace(/\s+/g, '_'),
    })
    return agent ? { agent, status: 'proxy' } : { status: 'direct' }
  } catch (error) {
    log.warn(`${tag} proxy resolve failed — falling back to direct`, { reason: error })
    TransportTelemetry.proxyResolveFailed(surface)
    return { status: 'resolve_failed' }
  }
}

/** Creates an agent for the proxy. The proxy resolves the target's address, because this machine often cannot. */
const proxyAgentFromPac = async (answer: string): Promise<Agent | undefined> => {
  const proxy = parsePacResult(answer)
  if (!proxy) return undefined
  if (proxy.kind === 'http' || proxy.kind === 'https') {
    const { HttpsProxyAgent } = await import('https-proxy-agent')
    return new HttpsProxyAgent(proxyAddressOf(proxy))
  }
  const { SocksProxyAgent } = await import('socks-proxy-agent')
  return new SocksProxyAgent(proxyAddressOf(proxy, proxy.kind === 'socks5' ? 'socks5h' : 'socks4a'))
}

const TLS_CODES: ReadonlySet<string> = new Set([
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'SELF_SIGNED_CERT_IN_CHAIN',
])

/** Needs both the error and the close code: a refused upgrade causes first one and then the other. */
export const classifySocketFailure = (
  closeCode: number | undefined,
  error: Readonly<{ code?: unknown; message: string }> | undefined,
): SocketFailure => {
  const code = String(error?.code ?? '').toUpperCase()
  const message = error?.message.toLowerCase() ?? ''
  if (/^(ERR_TLS|CERT_)/.test(code) || TLS_CODES.has(code)) return 'tls'
  if (/certificate|altname|self.signed|\b(tls|ssl)\b/.test(message)) return 'tls'
  if (/unexpected server response: 407\b/.test(message)) return 'proxy_auth'
  if (/unexpected server response: 40[13]\b/.test(message)) return 'auth'
  return closeCode === 1001 ? 'server' : 'network'
}
