// Error text of a queued change whose provider is down. The queue stores it, and the UI reads the provider
// from it.

const MARKER = 'provider_wait:'

export const waitErrorForProvider = (provider: string): string => MARKER + provider

/** Returns the provider, or null for any other error. */
export const providerOfWaitError = (lastError: string | null): string | null =>
  lastError?.startsWith(MARKER) ? lastError.slice(MARKER.length) : null
