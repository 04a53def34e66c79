// Lets the user connect other services to the agent.

import type { NativeAgentConnectorsService } from '#main/agent/connectors.ts'
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { holdSession } from '#main/session/hold-session.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import type { Shell } from '#platform/system/shell.ts'
import { filledText } from '#shared/read-fields.ts'
import { oauthReturnAddress } from '../../account/incremental-oauth.ts'
import { answer } from '../envelope.ts'
import { logFailedCall } from '../log-failed-call.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerAgent } from './answer-agent.ts'

export type ConnectorServices = Readonly<{
  auth: TokenProvider
  emailApi: Pick<EmailApiService, 'getEncryptedDorovId'>
  environment: Pick<EnvProvider, 'getURL' | 'deepLinkScheme'>
  shell: Pick<Shell, 'openAddress'>
  nativeAgentConnectorsService: NativeAgentConnectorsService
}>

const log = taggedLog('[Connectors]')

/**
 * Most calls go through answerAgent, which logs a failure as it is. Connecting with a key is set
 * apart, because its error has to be shortened before it is logged.
 */
export const connectorHandlers = (services: ConnectorServices) => {
  const { auth, emailApi, environment, shell, nativeAgentConnectorsService: connectors } = services

  return {
    ...answerAgent({
      connectorsList: () => connectors.listInstalled(),
      connectorsCatalog: () => connectors.getCatalog(),
      connectorsAllowlist: () => connectors.getAllowlist(),
      connectorsWebOrigin: () => connectors.webOrigin(),
      connectorsRevoke: (_window, connector) => connectors.revokeOAuth(connector.revokeUrl),
      connectorsUninstallMcp: (_window, tool) => connectors.uninstallMcp(tool.mcpId),

      // Completes the address of the sign-in page, adds the way back and, if possible, the user,
      // and then opens it in the browser.
      async connectorsOpenOAuth(_window, request) {
        const oauthUrl = filledText(request?.oauthUrl)
        if (!oauthUrl) throw new Error('missing oauthUrl')
        // The URL constructor needs an absolute address, so the service first completes a path
        // such as /api/oauth/notes.
        const page = new URL(connectors.absoluteUrl(oauthUrl))
        // Using set replaces a redirect_url that the given address already has, so the return
        // address is the one chosen here.
        page.searchParams.set('redirect_url', oauthReturnAddress(environment))
        // Holds the session from before the token is requested, to be compared once it has
        // arrived.
        const requireSession = holdSession(auth)
        try {
          page.searchParams.set('encrypted_dorov_id', await emailApi.getEncryptedDorovId())
        } catch (error) {
          // Not fatal, because the user may be signed in in the browser.
          log.warn('opening_browser token_attached:false', { reason: safeMessageOf(error) })
        }
        // Throws if the session has changed meanwhile, so a page with the token of another user is
        // not opened. It stands outside the try block, whose catch would only log the error and go
        // on.
        requireSession()
        await shell.openAddress(page.href)
      },
    }),

    // Wrapped by answer directly, since answerAgent would log the error unshortened.
    connectorsConnectLight: (_window, login) =>
      answer(async () => {
        try {
          await connectors.connectLight(login)
        } catch (error) {
          // The message is shortened, because the server may quote a part of the key.
          logFailedCall('nativeAgent', 'connectorsConnectLight', safeMessageOf(error))
          // Thrown on in full, so the window still gets the server's own message.
          throw error
        }
      }),
  } satisfies Partial<HandlersOf<'nativeAgent'>>
}
