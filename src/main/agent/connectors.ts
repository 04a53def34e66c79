// Manages the services that the user has connected for the agent, and the tools of MCP servers. Each request contains
// the user's session, so it is sent only to the backend, whatever address a server or a window names.

import { VURaziClient } from '#main/foundation/http/client.ts'
import type { ClientOptions } from '#main/foundation/http/client-options.ts'
import { _errorDetail, type BackendAccess } from '#main/session/backend-request.ts'
import {
  filledText,
  readNumber,
  recordOf,
  stringsIn,
  type WireRecord,
  wireList,
} from '#shared/read-fields.ts'
import type {
  ConnectorAllowlist,
  ConnectorCatalogEntry,
  ConnectorLogin,
  InstalledConnectors,
  InstalledConnectorTool,
} from '#shared/types/agent-connectors.ts'
import { checkHttpStatus, isRemovedBefore } from './http-status.ts'

export type NativeAgentConnectorsService = ReturnType<typeof createNativeAgentConnectorsService>

const MCP_KEY = /^mcp_[0-9a-f]{8}$/i
/** Shorter texts are not removed from messages: no real key is that short, and they can be ordinary words. */
const SHORTEST_SECRET = 6

export const createNativeAgentConnectorsService = ({ auth, environment }: BackendAccess) => {
  const clientWith = (options: Pick<ClientOptions, 'logsRefusal'> = {}): VURaziClient =>
    new VURaziClient({ ...options, withAuth: true }, auth)

  const read = async (path: string): Promise<unknown> => {
    const client = clientWith()
    await client.get(environment.getURL(path))
    _ensureOk(client, 'request')
    return checkHttpStatus(client, 'GET', path).data
  }

  const webOrigin = (): string => new URL(environment.getURL('/')).origin

  const _abs = (address: string): string =>
    /^https?:\/\//i.test(address) ? address : environment.getURL(address)

  const _safeUrl = (address: string): string => {
    const url = URL.parse(_abs(address))
    if (!url) throw new Error('invalid connector url')
    const own = webOrigin()
    const sibling = own.includes('://www.') ? own.replace('://www.', '://') : own.replace('://', '://www.')
    if ((url.origin !== own && url.origin !== sibling) || url.username || url.password)
      throw new Error('refusing connector request to untrusted origin')
    return url.href
  }

  const iconOf = ({ icon }: WireRecord): string | null => {
    const address = filledText(icon)
    return address ? _abs(address) : null
  }

  /** Undefined for a connector that works only in another browser. */
  const readEntry = (row: WireRecord): ConnectorCatalogEntry | undefined => {
    const name = filledText(row.name)
    if (!name || row.viriroroBrowserRequired === true || row.viriroro_browser_required === true)
      return undefined
    const takesKey = Boolean(filledText(row.connectUrl) ?? filledText(row.connect_url))
    const isMcp = row.isMcp === true || row.is_mcp === true || MCP_KEY.test(name)
    return {
      name,
      title: filledText(row.title) ?? name,
      icon: iconOf(row),
      description: filledText(row.description) ?? null,
      oauthUrl: filledText(row.oauthUrl) ?? filledText(row.oauth_url) ?? null,
      revokeUrl: filledText(row.revokeUrl) ?? filledText(row.revoke_url) ?? null,
      tools: Array.isArray(row.tools) ? stringsIn(row.tools) : null,
      authType: takesKey ? 'api_key' : isMcp ? 'mcp' : 'oauth',
    }
  }

  const _toTools = (tools: unknown, isMcp: (key: string) => boolean): readonly InstalledConnectorTool[] =>
    Object.entries(recordOf(tools)).map(([key, value]) => {
      const configuration = recordOf(value)
      const name = filledText(configuration.name) ?? filledText(typeof value === 'string' && value.trim())
      return { key, name: name ?? key, icon: iconOf(configuration), isMcp: isMcp(key) }
    })

  return {
    async listInstalled(): Promise<InstalledConnectors> {
      const answer = recordOf(await read('/api/personalization/get_installed_custom_tools'))
      return {
        customTools: _toTools(answer.installed_custom_tools, key => MCP_KEY.test(key)),
        mcpTools: _toTools(answer.installed_mcp_tools, () => true),
      }
    },

    async getCatalog(): Promise<readonly ConnectorCatalogEntry[]> {
      const answer = await read('/api/custom_tools_config')
      const { tools, data } = recordOf(answer)
      return wireList([answer, tools, data].find(Array.isArray)).flatMap(
        row => readEntry(recordOf(row)) ?? [],
      )
    },

    async getAllowlist(): Promise<ConnectorAllowlist> {
      const answer = recordOf(await read('/api/payment/connectors_allowlist'))
      return {
        toolIds: stringsIn(answer.tool_ids),
        isAdmin: answer.is_admin === true,
        isExplicit: answer.is_explicit_allowlist === true,
      }
    },

    webOrigin,
    /** Throws for an address that does not belong to the backend. */
    absoluteUrl: _safeUrl,

    async revokeOAuth(revokeUrl: string): Promise<void> {
      if (!revokeUrl) throw new Error('missing revoke url')
      const client = clientWith()
      await client.get(_safeUrl(revokeUrl))
      if (!isRemovedBefore(client)) _ensureOk(client, 'revoke')
    },

    /** The credentials never appear in the log or in a message, even if the server repeats them in its refusal. */
    async connectLight({ connector, credentials, connectPath }: ConnectorLogin): Promise<void> {
      if (!connector) throw new Error('missing connector')
      const path = connectPath || `/api/oauth/${pathSegment(connector)}/connect`
      const client = clientWith({ logsRefusal: false })
      await client.post(_safeUrl(path), { credentials })
      _ensureOk(client, 'connect', Object.values(credentials))
      checkHttpStatus(client, 'POST', path)
    },

    async uninstallMcp(mcpId: string): Promise<void> {
      if (!mcpId) throw new Error('missing mcp id')
      const path = `/api/mcp/${pathSegment(mcpId)}`
      const client = clientWith()
      await client.delete(_safeUrl(path))
      if (isRemovedBefore(client)) return
      _ensureOk(client, 'uninstall')
      checkHttpStatus(client, 'DELETE', path)
    },
  }
}

/** Throws if the request was refused, which the backend can also say in a response with a success status. */
const _ensureOk = (client: VURaziClient, action: string, secrets: readonly string[] = []): void => {
  const body = recordOf(client.data)
  const status = readNumber(body.status) ?? 0
  const isRefused = status !== 0 && (status < 200 || status > 299)
  if (client.ok && !isRefused) return
  const reason = client.ok ? `status ${status}` : `http ${client.status}`
  throw new Error(removeSecrets(_errorDetail(body) ?? `${action} failed (${reason})`, secrets))
}

const removeSecrets = (text: string, secrets: readonly string[]): string =>
  secrets
    .filter(secret => secret.length >= SHORTEST_SECRET)
    // The longest first, because one secret can be part of another.
    .toSorted((one, other) => other.length - one.length)
    .reduce((rest, secret) => rest.replaceAll(secret, '…'), text)

/** Encodes a part of a path. "." and ".." are refused, because they lead to another path even when they are encoded. */
const pathSegment = (id: string): string => {
  if (id === '.' || id === '..') throw new Error('invalid connector url')
  return encodeURIComponent(id)
}
