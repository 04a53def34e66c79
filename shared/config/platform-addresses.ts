// Which addresses name files of our own backend. Only those are read with the user's session.

export const PLATFORM_DOMAINS: readonly string[] = ['viriroro.example', 'viriroro-enterprise.example']

const FILE_PATH = '/api/files/'

/** `localOrigins` are those of the local backend, in a run that uses it. */
export const isTrustedFileWrapperUrl = (
  address: string | null | undefined,
  localOrigins: readonly string[],
): boolean => {
  const url = URL.parse(address?.trim() ?? '')
  if (!url || !['https:', 'http:'].includes(url.protocol) || !url.pathname.startsWith(FILE_PATH)) return false
  return localOrigins.includes(url.origin) || isPlatformHost(url.hostname)
}

const isPlatformHost = (host: string): boolean =>
  PLATFORM_DOMAINS.some(domain => host === domain || host.endsWith(`.${domain}`))
