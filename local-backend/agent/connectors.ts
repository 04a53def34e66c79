// The services and MCP tools of others that the user has connected to the agent.

import { type Answer, refusal } from '../answers.ts'
import type { ParametersOf } from '../http/endpoints.ts'
import { googleDriveGrant } from '../mail/cloud-drives.ts'
import { type Endpoint, type RouteRequest, userRoute } from '../router.ts'
import {
  CONNECTED_AT_FIRST,
  CONSENT_CONNECTORS,
  KEY_CONNECTORS,
  MAILBOX_CONNECTORS,
  SAMPLE_MCP_TOOLS,
} from '../sample/connectors.ts'
import type { UserStore } from '../store/user-store.ts'

type Tool = Readonly<{ name: string; icon?: string }>

/** The connected services and MCP tools by their key. Tests can add some. */
export const connectedTools = ({ sample }: UserStore) => ({
  services: new Map<string, Tool>(sample && CONNECTED_AT_FIRST.map(name => [name, toolOf(name)])),
  mcp: new Map<string, Tool>(sample && Object.entries(SAMPLE_MCP_TOOLS)),
})

/**
 * Connecting a service again replaces its entry, as the name is the key. For google_drive it also
 * clears the expired grant, so a reconnect makes the grant count as valid again.
 */
export const connectService = (store: UserStore, name: string): void => {
  store.of(connectedTools).services.set(name, toolOf(name))
  if (name === 'google_drive') store.of(googleDriveGrant).hasExpired = false
}

export const connectorIcon = (name: string): string => `/icons/custom_tools/${name}_icon.svg`

/**
 * The three tables are searched in this order and the first one that has the name supplies the
 * title. A name that none of them has serves as its own title.
 */
const toolOf = (name: string): Tool => ({
  name:
    [CONSENT_CONNECTORS, KEY_CONNECTORS, MAILBOX_CONNECTORS].find(table => table.has(name))?.get(name)
      ?.title ?? name,
  icon: connectorIcon(name),
})

/**
 * The endpoint's text is a type parameter so that the handler gets the parameters of exactly that
 * path. A store without sample data is answered with 403 before the handler runs.
 */
export const connectorRoute = <Text extends Endpoint>(
  endpoint: Text,
  handle: (request: RouteRequest<ParametersOf<Text>>, store: UserStore) => Answer,
) =>
  userRoute(endpoint, (request, store) =>
    store.sample
      ? handle(request, store)
      : refusal(403, 'connectors_unavailable', 'A local backend connects no services to your own mail'),
  )
