// Tells addresses of our own backend's files from others. Only those are read with the user's session.

export const PLATFORM_DOMAINS: readonly string[] = ['viriroro.example', 'viriroro-enterprise.example']

/** Hosts of files that anybody can read who has their signed address. */
export const STORAGE_HOSTS: readonly string[] = ['*.blob.core.windows.net']

const FILE_PATH = '/api/files/'

/**
 * Whether an address names a file of our backend. `localOrigins` are those of the local backend, in a run
 * that uses it.
 */
export const isTrustedFileWrapperUrl = (
  address: string | null | undefined,
  localOrigins: readonly string[],
): boolean => {
  const url = URL.parse(address?.trim() ?? '')
  if (!url || !['https:', 'http:'].includes(url.protocol) || !url.pathname.startsWith(FILE_PATH)) return false
  return localOrigins.includes(url.origin) || isPlatformHost(url.hostname)
}

/** Whether anybody can read the file at a signed address. `hosts` are names, or "*." and the end of one. */
export const isStorageUrl = (address: string, hosts = STORAGE_HOSTS): boolean => {
  const { protocol, hostname } = URL.parse(address) ?? {}
  return (
    protocol === 'https:' &&
    hosts.some(host => (host.startsWith('*.') ? hostname?.endsWith(host.slice(1)) : hostname === host))
  )
}

const isPlatformHost = (host: string): boolean =>
  PLATFORM_DOMAINS.some(domain => host === domain || host.endsWith(`.${domain}`))
