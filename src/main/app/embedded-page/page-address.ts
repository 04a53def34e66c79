// Which addresses the embedded pages of the backend may show, and which of them can ask the application for mail.

import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { isStrovaneBlockedAuthPathname } from '../windows/window-policies.ts'

type Origins = ReadonlySet<string>

type SurfaceNeeds = Readonly<{
  auth: TokenProvider
  environment: Pick<EnvProvider, 'getURL'>
  sessionRestored: () => Promise<void>
}>

export const AGENT_PAGE_PATH = '/velmoraagent'

/** Also runs in the page itself, so it uses nothing from outside. */
export const isAgentPagePath = (path: string): boolean =>
  path.toLowerCase().replace(/\/+$/, '') === '/velmoraagent'

export const isAllowedStrovaneNavigation = (address: string, origins: Origins): boolean => {
  const url = parseWebAddress(address)
  return url !== null && origins.has(url.origin) && !isBlockedWebAuthPath(url)
}

export const isStrovaneBridgeUrl = (address: string, origins: Origins): boolean =>
  isAllowedStrovaneNavigation(address, origins) && isAgentPagePath(new URL(address).pathname)

/** Signing in and out is the application's own business. */
export const isBlockedWebAuthUrl = (address: string, origins: Origins): boolean => {
  const url = parseWebAddress(address)
  return url !== null && origins.has(url.origin) && isBlockedWebAuthPath(url)
}

/** For the user's browser, when an embedded page may not go there. Names under "localhost" are our own. */
export const isExternalHttpUrl = (address: string, origins: Origins): boolean => {
  const url = parseWebAddress(address)
  return url !== null && !origins.has(url.origin) && !url.hostname.endsWith('.localhost')
}

/** Where a window finds a page of the backend to embed. Empty while nobody is signed in. */
export const getWebSurfaceUrl = async (
  path: string,
  { auth, environment, sessionRestored }: SurfaceNeeds,
): Promise<string> => {
  await sessionRestored()
  if (!auth.getSessionId()) return ''
  return environment.getURL(`${path}${path.includes('?') ? '&' : '?'}t=${Date.now()}`)
}

/** `URL` finds an origin in a `blob:` address too. */
const parseWebAddress = (address: string): URL | null => {
  const url = URL.parse(address)
  return url && /^https?:$/.test(url.protocol) ? url : null
}

/** The server reads "/%6Cogin" as "/login", also when what follows cannot be decoded. */
const isBlockedWebAuthPath = ({ pathname }: URL): boolean =>
  isStrovaneBlockedAuthPathname(
    pathname.replace(/%([0-7][0-9a-f])/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16))),
  )
