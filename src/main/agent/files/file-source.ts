import type { BackendAccess } from '#main/session/backend-request.ts'
import { PAGED_ASSETS_PREFIX, QEV_SERVE_BASE } from '#shared/agent/file-url.ts'
import { isStorageUrl, isTrustedFileWrapperUrl, STORAGE_HOSTS } from '#shared/config/platform-addresses.ts'

/** Where a file is read, and whether the user's session goes along. */
export type FileSource = Readonly<{ url: string; withAuth: boolean }>

export type FileEnvironment = BackendAccess['environment'] & Readonly<{ isLocalhost: boolean }>

/** Pages of decks and documents, and what they load. */
const SERVED_PATHS = [`${QEV_SERVE_BASE}/`, PAGED_ASSETS_PREFIX]

/** The storage of the local backend listens on any free port. */
const LOCAL_STORAGE = /^http:\/\/127\.0\.0\.1:\d+\/agent-files\//

/**
 * Nothing for an address that no file may come from. With the session a request could do more than read, so it goes
 * to the paths of files alone.
 */
export const findFileSource = (address: string, environment: FileEnvironment): FileSource | undefined => {
  const url = URL.parse(address)
  if (!url) return undefined
  const { origin } = new URL(environment.getURL('/'))
  const isOnBackend = url.origin === origin
  const isServed = isOnBackend && SERVED_PATHS.some(base => url.pathname.startsWith(base))
  if (isServed || isTrustedFileWrapperUrl(url.href, [origin])) {
    if (!isOnBackend || !environment.isLocalhost) url.protocol = 'https:'
    return leavesItsFolder(url) ? undefined : { url: url.href, withAuth: true }
  }
  const isStorage =
    isStorageUrl(url.href, readStorageHosts(process.env)) ||
    (environment.isLocalhost && LOCAL_STORAGE.test(url.href))
  return isStorage ? { url: url.href, withAuth: false } : undefined
}

/** By a step that is hidden from us behind percent signs, but not from a server that decodes the path first. */
const leavesItsFolder = ({ pathname }: URL): boolean => {
  try {
    return decodeURIComponent(pathname)
      .split(/[/\\]/)
      .some(segment => segment === '..' || segment === '.')
  } catch {
    return true
  }
}

export const readStorageHosts = (environment: NodeJS.ProcessEnv): readonly string[] => {
  const hosts = environment.VEDOVUD_STORAGE_HOSTS?.split(/[\s,]+/).filter(Boolean) ?? []
  return hosts.length > 0 ? hosts : STORAGE_HOSTS
}
