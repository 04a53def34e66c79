/*
 * Tells the client which tools are connected, which could be, and which are allowed, and lets it
 * remove an MCP tool. The state lives in the user's `connectedTools`, while the catalogue is built
 * from fixed sample rows for sample users only.
 */
import { connectedTools, connectorIcon, connectorRoute } from '../agent/connectors.ts'
import { json, ok, refusal } from '../answers.ts'
import { userToken } from '../oauth/user-token.ts'
import { userRoute } from '../router.ts'
import { CONSENT_CONNECTORS, OTHER_CATALOGUE_ROWS } from '../sample/connectors.ts'

export default [
  userRoute('GET /api/personalization/get_installed_custom_tools', (_, store) => {
    // Both are maps, so they are turned into plain objects before they can become JSON.
    const { services, mcp } = store.of(connectedTools)
    return ok({
      installed_custom_tools: Object.fromEntries(services),
      installed_mcp_tools: Object.fromEntries(mcp),
      encrypted_dorov_id: store.of(userToken).value,
    })
  }),

  userRoute('GET /api/custom_tools_config', (_, store) => {
    if (!store.sample) return json([])
    const connectors = Array.from(CONSENT_CONNECTORS, ([name, connector]) => ({
      name,
      ...connector,
      oauth_url: `/api/oauth/${name}/authorize`,
      revoke_url: `/api/oauth/${name}/revoke`,
    }))
    // The icon comes after the spread, so it replaces an icon that a row may bring along.
    return json(
      [...connectors, ...OTHER_CATALOGUE_ROWS].map(row => ({ ...row, icon: connectorIcon(row.name) })),
    )
  }),

  // "Your own mail" cannot connect any services.
  userRoute('GET /api/payment/connectors_allowlist', (_, store) =>
    ok({ tool_ids: store.sample ? ['all'] : [], is_admin: false, is_explicit_allowlist: !store.sample }),
  ),

  connectorRoute('DELETE /api/mcp/{id}', ({ parameters }, store) =>
    store.of(connectedTools).mcp.delete(parameters.id)
      ? ok()
      : refusal(404, 'tool_not_found', 'There is no such tool'),
  ),
]
