import type {
  CalendarSourceDiscovery,
  CalendarSourceProvider,
  CalendarSubscription,
  SourceChanges,
  SourceConnectParams,
  SourceCredentials,
} from '#shared/types/calendar-accounts.ts'
import { operation } from '../table.ts'

/** Feeds and CalDAV accounts to which the user subscribes. */
export const sourceOperations = {
  listSources: operation<[], readonly CalendarSubscription[]>(),
  listSourceProviders: operation<[], readonly CalendarSourceProvider[]>(),
  /**
   * Finds the calendar server of an address. The user is asked for a password only after seeing the host that
   * was found.
   */
  discoverSource: operation<[address: string], CalendarSourceDiscovery>(),
  connectSource: operation<[source: SourceConnectParams], CalendarSubscription>(),
  updateSource: operation<[sourceId: string, changes: SourceChanges], CalendarSubscription>(),
  replaceSourceCredentials: operation<
    [sourceId: string, credentials: SourceCredentials],
    CalendarSubscription
  >(),
  /** Makes the server read the source now, before it is due. */
  refreshSource: operation<[sourceId: string], true>(),
  deleteSource: operation<[sourceId: string], true>(),
} as const
