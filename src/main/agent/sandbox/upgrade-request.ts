// Prepares the request that opens a socket to the sandbox: the proxy, and headers that the gateway accepts.

import { randomUUID } from 'node:crypto'
import type { Agent } from 'node:http'
import { nativeWaf, SANDBOX_SOCKET_PATH } from '#main/foundation/gateway-pass.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { socketHeaders } from '#main/foundation/http/headers.ts'
import { sendRequest } from '#main/foundation/http/transport.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { networkStart } from '#main/foundation/network-start.ts'
import { type ProxyStatus, resolveSystemProxyAgent } from '#main/foundation/system-proxy.ts'
import { QevError } from './qev-error.ts'
import { logSession, SESSION_TAG } from './session-log.ts'

export type SandboxAccess = Readonly<{
  auth: TokenProvider
  environment: Readonly<{ httpDomain: string }>
  clientId: string
}>

export type UpgradeRequest = Readonly<{
  url: string
  headers: Readonly<Record<string, string>>
  /** Undefined for a direct connection. */
  agent?: Agent | undefined
}>

type Attempt = Readonly<{
  projectId: string | undefined
  /** Returns false once another attempt has begun or the session is closed. */
  isWanted(): boolean
  onProxyStatus(status: ProxyStatus): void
}>

/** Undefined when the request is no longer wanted. */
export const prepareUpgrade = async (
  { auth, environment, clientId }: SandboxAccess,
  { projectId, isWanted, onProxyStatus }: Attempt,
): Promise<UpgradeRequest | undefined> => {
  await networkStart()
  const origin = environment.httpDomain
  const address = origin + SANDBOX_SOCKET_PATH
  const sessionId = auth.getSessionId()
  if (!sessionId) logSession('warn', 'no session_id available — WS will fail auth')
  const headers = {
    ...socketHeaders({ clientId, requestId: randomUUID(), timestampS: Math.floor(Date.now() / 1000) }),
    ...(sessionId && { Cookie: `session_id=${sessionId}` }),
  }

  const { agent, status } = await resolveSystemProxyAgent(origin, getLogger('main'), SESSION_TAG, 'agent_qev')
  onProxyStatus(status)
  if (!isWanted()) return undefined
  const request = { url: address.replace(/^http/, 'ws'), headers, agent }
  if (process.env.VEDOVUD_NATIVE_WAF === '0') return request

  const admitted = await nativeWaf.prepare(address, { headers, redirect: 'error' }, sendRequest)
  if (!isWanted()) {
    logSession('info', 'admission_stale', { project_id: projectId })
    return undefined
  }
  if (auth.getSessionId() !== sessionId) {
    logSession('warn', 'admission_session_changed', { project_id: projectId })
    throw new QevError('auth', 'session_changed')
  }
  return { ...request, headers: admitted.headers }
}
