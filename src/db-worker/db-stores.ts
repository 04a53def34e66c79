import type { CalendarCacheStorage } from './calendar/event-cache.ts'
import type { MailStore } from './mail-store/mail-store.ts'
import type { OpQueueStorage } from './op-queue/op-queue-storage.ts'
import type { SegmentStore } from './segments/segment-store.ts'

/** The stores by name, as types for their callers in the main process. */
export type DbStores = Readonly<{
  sqlite: MailStore
  opqueue: OpQueueStorage
  segment: SegmentStore
  calendar: CalendarCacheStorage
}>
