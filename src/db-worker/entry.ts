// The entry of the database thread: it serves four stores on one file.

import { createCalendarCacheStorage } from './calendar/event-cache.ts'
import { serveThread } from './dispatch.ts'
import { createMailStore, type MailStore } from './mail-store/mail-store.ts'
import { createOpQueueStorage, type OpQueueStorage } from './op-queue/op-queue-storage.ts'
import { attachUndoRestorer } from './op-queue/take-back.ts'
import { createSegmentStore } from './segments/segment-store.ts'

/**
 * Runs at every init, after the mail store has opened. It links both ways: the mail store gets the
 * queue as its overlay, and the restorer gets both.
 */
const openOpQueue = (mail: MailStore): OpQueueStorage => {
  const queue = createOpQueueStorage(mail.context)
  mail.setOpQueueOverlay(queue)
  attachUndoRestorer(queue, mail)
  return queue
}

// Requests address the stores by these names, which must agree with the keys of DbStores. The last
// three share the context of the mail store, so it has to be built first.
serveThread({
  file: { name: 'sqlite', build: surroundings => createMailStore(surroundings) },
  onConnection: [
    { name: 'opqueue', build: openOpQueue },
    { name: 'segment', build: mail => createSegmentStore(mail.context) },
    { name: 'calendar', build: mail => createCalendarCacheStorage(mail.context) },
  ],
})
