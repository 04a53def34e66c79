// Decides which addresses the backend's embedded pages may show, and which pages may ask the application for mail.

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

/** Also runs inside the page, so it must not use anything outside this function. */
export const isAgentPagePath = (path: string): boolean =>
  path.toLowerCase().replace(/\/+$/, '') === '/velmoraagent'

export const isAllowedStrovaneNavigation = (address: string, origins: Origins): boolean => {
  const url = parseWebAddress(address)
  return url !== null && origins.has(url.origin) && !isBlockedWebAuthPath(url)
}

export const isStrovaneBridgeUrl = (address: string, origins: Origins): boolean =>
  isAllowedStrovaneNavigation(address, origins) && isAgentPagePath(new URL(address).pathname)

/** Blocks the pages for signing in and out, which only the application may do. */
export const isBlockedWebAuthUrl = (address: string, origins: Origins): boolean => {
  const url = parseWebAddress(address)
  return url !== null && origins.has(url.origin) && isBlockedWebAuthPath(url)
}

/**
 * Whether the address can be opened in the user's browser when an embedded page must not go there. Names below
 * "localhost" are our own.
 */
export const isExternalHttpUrl = (address: string, origins: Origins): boolean => {
  const url = parseWebAddress(address)
  return url !== null && !origins.has(url.origin) && !url.hostname.endsWith('.localhost')
}

/** Returns the address of a page of the backend that a window can embed. Empty while nobody is signed in. */
export const getWebSurfaceUrl = async (
  path: string,
  { auth, environment, sessionRestored }: SurfaceNeeds,
): Promise<string> => {
  await sessionRestored()
  if (!auth.getSessionId()) return ''
  return environment.getURL(`${path}${path.includes('?') ? '&' : '?'}t=${Date.now()}`)
}

/** The scheme has to be checked, because `URL` also finds an origin in a `blob:` address. */
const parseWebAddress = (address: string): URL | null => {
  const url = URL.parse(address)
  return url && /^https?:$/.test(url.protocol) ? url : null
}

/** Decodes single characters, because the server reads "/%6Cogin" as "/login" even if the rest cannot be decoded. */
const isBlockedWebAuthPath = ({ pathname }: URL): boolean =>
  isStrovaneBlockedAuthPathname(
    pathname.replace(/%([0-7][0-9a-f])/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16))),
  )
