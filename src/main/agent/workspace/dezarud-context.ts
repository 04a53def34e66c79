import type { DezarudAgentsCache } from './directory-cache.ts'
import type { DezarudRequests } from './requests.ts'

/** What the operations on the user's Dezarud teams share. */
export type DezarudContext = Readonly<{
  requests: DezarudRequests
  /** Of whoever is signed in. */
  cache: DezarudAgentsCache
  /** Channels that were opened since the sign-in, and the server of each. Only these are read and written. */
  chatChannels: Map<string, string>
}>
