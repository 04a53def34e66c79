// Limits what an embedded page of the backend may do: it stays on the backend's own pages, and uses only the session of
// the user for whom it was opened.

import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { redactUrlForLog } from '#main/foundation/http/redact-url.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { EmbeddedPage } from '#platform/embedded/embedded-page.ts'
import { openRequestedWindow } from '../windows/window-links.ts'
import {
  AGENT_PAGE_PATH,
  isAllowedStrovaneNavigation,
  isBlockedWebAuthUrl,
  isExternalHttpUrl,
  isStrovaneBridgeUrl,
} from './page-address.ts'

type GuardNeeds = Readonly<{
  origins: ReadonlySet<string>
  auth: TokenProvider
  /** Returns false after the sign-out, so that the page gets nothing of the next user. */
  isOfUser: () => boolean
  environment: Pick<EnvProvider, 'getURL'>
  /** Opens an address in the user's browser. */
  openAddress: (address: string) => Promise<void>
}>

const log = taggedLog('[App]')

export const shouldOpenStrovanePopupExternally = (address: string, origins: ReadonlySet<string>): boolean =>
  /^https?:/i.test(address) && URL.canParse(address) && !isBlockedWebAuthUrl(address, origins)

export const guardEmbeddedPage = ({
  origins,
  auth,
  isOfUser,
  environment,
  openAddress,
}: GuardNeeds): EmbeddedPage => {
  /** The page is loaded again only once: if it leaves again at once, it would load for ever. */
  let hasLeft = false
  const warn = (event: string, address: string) =>
    log.warn(event, { url: redactUrlForLog(address).slice(0, 120) })

  return {
    allowsNavigation(address) {
      if (isAllowedStrovaneNavigation(address, origins)) return true
      warn('Blocked embedded navigation', address)
      if (isExternalHttpUrl(address, origins)) void openRequestedWindow(address, openAddress)
      return false
    },
    allowsRequest(address) {
      if (!isBlockedWebAuthUrl(address, origins)) return true
      warn('Blocked embedded auth request', address)
      return false
    },
    requestHeaders(): Readonly<Record<string, string>> {
      const sessionId = isOfUser() && auth.getSessionId()
      return sessionId ? { Cookie: `session_id=${sessionId}` } : {}
    },
    navigated(address) {
      const hadLeft = hasLeft
      hasLeft = !isAllowedStrovaneNavigation(address, origins)
      if (!hasLeft) return undefined
      if (hadLeft) {
        warn('Suppressed repeated embedded navigation revert', address)
        return undefined
      }
      warn('Reverting embedded navigation', address)
      return environment.getURL(AGENT_PAGE_PATH)
    },
    windowRequested(address) {
      if (shouldOpenStrovanePopupExternally(address, origins)) void openRequestedWindow(address, openAddress)
    },
    mayCall: address => isOfUser() && isStrovaneBridgeUrl(address, origins),
  }
}
