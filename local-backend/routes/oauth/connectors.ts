// Connects services of others to the agent, by a consent page or a key, and disconnects them. No real service
// is contacted.

import { z } from 'zod'
import { connectedTools, connectorRoute, connectService } from '../../agent/connectors.ts'
import { type Answer, json, ok, refusal } from '../../answers.ts'
import { CONSENT_LIFE_MS, consentPage, consents } from '../../oauth/consents.ts'
import { answerSampleUser, OpenedPage, refusalPage, returnLink } from '../../oauth/opened-page.ts'
import { route } from '../../router.ts'
import { CONSENT_CONNECTORS, KEY_CONNECTORS } from '../../sample/connectors.ts'
import type { UserStore } from '../../store/user-store.ts'

const Login = z.object({ credentials: z.record(z.string(), z.string()) })

/**
 * Checks go from the connector to its fields to their values, and the service is connected after
 * the last one, so a refused key connects nothing.
 */
const connectByKey = (store: UserStore, name: string, { credentials }: z.infer<typeof Login>): Answer => {
  const connector = KEY_CONNECTORS.get(name)
  if (!connector) return refusal(404, 'connector_not_found', 'There is no such connector')
  // Blank counts as missing: a field holding two spaces is trimmed to nothing and reported along
  // with the absent ones.
  const missing = connector.fields.filter(field => !credentials[field]?.trim())
  if (missing.length > 0)
    return json(
      { detail: missing.map(field => ({ loc: ['body', 'credentials', field], msg: `${field} is missing` })) },
      422,
    )
  // Looks through all sent values, including those under names that the connector does not list. A
  // value such as wrong-key is refused, while my-wrong-key passes, because the word has to come
  // first.
  const wrong = Object.values(credentials).find(value => value.startsWith('wrong'))
  // The message contains the refused key, as with many real services.
  if (wrong) return json({ detail: `${connector.title} does not accept "${wrong}"` }, 422)
  connectService(store, name)
  return ok()
}

/**
 * The result of delete tells whether the service was connected, so a second request to disconnect
 * gets the 404.
 */
const disconnect = (store: UserStore, name: string): Answer =>
  store.of(connectedTools).services.delete(name)
    ? ok()
    : refusal(404, 'not_connected', 'This service is not connected')

export default [
  route('GET /api/oauth/{connector}/authorize', (request, caller) => {
    const { connector: name } = request.parameters
    const asked = request.readQuery(OpenedPage)
    return answerSampleUser(caller, asked, store => {
      const connector = CONSENT_CONNECTORS.get(name)
      if (!connector) return refusalPage(404, 'There is no such connector.')
      // The same object is stored and shown, so the page offers the address against which the
      // later decision is checked.
      const consent = {
        providerName: connector.title,
        addresses: [store.user.email],
        purpose: { title: `Connect ${connector.title}`, text: 'let its agent use your account there' },
        expiresAt: Date.now() + CONSENT_LIFE_MS,
        // No address means that the user declined. Nothing is connected then, but a return link is
        // still made, with false as its outcome.
        decide(address: string | undefined): string {
          if (address) connectService(store, name)
          return returnLink(asked, name, address !== undefined)
        },
      }
      return consentPage(store.of(consents).ask(consent), consent)
    })
  }),

  connectorRoute('POST /api/oauth/{connector}/connect', (request, store) =>
    connectByKey(store, request.parameters.connector, request.readBody(Login)),
  ),
  connectorRoute('GET /api/oauth/{connector}/revoke', ({ parameters }, store) =>
    disconnect(store, parameters.connector),
  ),
  // This service has two connectors, one with a key and one with a consent page.
  connectorRoute('POST /api/oauth/hubspot/connect_token', (request, store) =>
    connectByKey(store, 'hubspot_token', request.readBody(Login)),
  ),
  connectorRoute('GET /api/oauth/hubspot/revoke_token', (_, store) => disconnect(store, 'hubspot_token')),
]
