// The last error of a queued change whose provider is down. The queue writes it, and the UI names the provider by it.

const MARKER = 'provider_wait:'

export const waitErrorForProvider = (provider: string): string => MARKER + provider

/** Null for any other error. */
export const providerOfWaitError = (lastError: string | null): string | null =>
  lastError?.startsWith(MARKER) ? lastError.slice(MARKER.length) : null
