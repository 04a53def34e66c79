import type { DezarudAgentsCache } from './directory-cache.ts'
import type { DezarudRequests } from './requests.ts'

/** What the operations on the user's Dezarud teams share. */
export type DezarudContext = Readonly<{
  requests: DezarudRequests
  /** The cached directory of the signed-in user. */
  cache: DezarudAgentsCache
  /** The channels that were opened since the sign-in, with their servers. Only these are read and written. */
  chatChannels: Map<string, string>
}>
