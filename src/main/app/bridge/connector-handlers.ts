// Lets the user connect an outside tool to the agent.

import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import type { Shell } from '#platform/system/shell.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { filledText } from '#shared/read-fields.ts'
import { oauthReturnAddress } from '../account/incremental-oauth.ts'
import { answerLogged } from './answer-logged.ts'
import { holdSession } from './hold-session.ts'

export type ConnectorServices = Readonly<{
  auth: TokenProvider
  emailApi: Pick<EmailApiService, 'getEncryptedDorovId'>
  environment: Pick<EnvProvider, 'getURL' | 'deepLinkScheme'>
  shell: Pick<Shell, 'openAddress'>
  /** `absoluteUrl` throws for an address of another origin than the backend's. */
  nativeAgentConnectorsService: Readonly<{ absoluteUrl: (address: string) => string }>
}>

const log = taggedLog('[Connectors]')

/**
 * The steps depend on their order: check the address, set the return address, hold the session,
 * read the token, confirm the session, open the page. An error in any step but the token request
 * ends the call before the browser opens.
 */
export const connectorHandlers = (services: ConnectorServices) => {
  const { auth, emailApi, environment, shell, nativeAgentConnectorsService } = services
  return {
    connectorsOpenOAuth: (_window: PlatformWindow, request: Readonly<{ oauthUrl: string }>) =>
      answerLogged('nativeAgent', 'connectorsOpenOAuth', async () => {
        // The request comes from a window and may be missing despite its type, hence the `?.`. An
        // empty address is refused here.
        const oauthUrl = filledText(request?.oauthUrl)
        if (!oauthUrl) throw new Error('missing oauthUrl')
        // Makes a path such as '/api/oauth/notes' absolute. It must run before the token is added,
        // because it throws for a foreign origin, which must not receive the token.
        const page = new URL(nativeAgentConnectorsService.absoluteUrl(oauthUrl))
        // `set` replaces a value that the address already had: '?a=1&redirect_url=elsewhere' keeps
        // `a` and gets the app's own return address.
        page.searchParams.set('redirect_url', oauthReturnAddress(environment))
        // Taken before the token request, so that a change of user during the wait can be noticed
        // afterwards.
        const requireSession = holdSession(auth)
        try {
          page.searchParams.set('encrypted_dorov_id', await emailApi.getEncryptedDorovId())
        } catch (error) {
          // The browser may know the user by itself.
          log.warn(`opening_browser token_attached:false reason:${safeMessageOf(error)}`)
        }
        // Stands after the `catch`, so it also runs when no token could be read. Without it, a
        // page with one user's token could open after another has signed in.
        requireSession()
        await shell.openAddress(page.href)
        return true as const
      }),
  }
}
