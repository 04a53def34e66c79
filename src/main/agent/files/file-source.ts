import type { BackendAccess } from '#main/session/backend-request.ts'
import { PAGED_ASSETS_PREFIX, QEV_SERVE_BASE } from '#shared/agent/file-url.ts'
import { isStorageUrl, isTrustedFileWrapperUrl, STORAGE_HOSTS } from '#shared/config/platform-addresses.ts'

/** Where to read a file, and whether to send the user's session. */
export type FileSource = Readonly<{ url: string; withAuth: boolean }>

export type FileEnvironment = BackendAccess['environment'] & Readonly<{ isLocalhost: boolean }>

/** The paths of pages of decks and documents, and of what they load. */
const SERVED_PATHS = [`${QEV_SERVE_BASE}/`, PAGED_ASSETS_PREFIX]

/** The storage of the local backend uses any free port. */
const LOCAL_STORAGE = /^http:\/\/127\.0\.0\.1:\d+\/agent-files\//

/**
 * Returns undefined for an address that files cannot come from. With the session a request could do more than read, so
 * it is sent only to the paths of files.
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

/**
 * Whether the path contains a step to another folder. Percent signs can hide one from us, but not from a server that
 * decodes the path first.
 */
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
