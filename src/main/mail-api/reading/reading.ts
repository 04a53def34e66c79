import type { MailApi } from '../mail-api.ts'
import { absentMessages } from './absent-messages.ts'
import { messageOpening } from './open-message.ts'
import { messageReads } from './read-message.ts'
import { threadReads } from './read-thread.ts'

/** Every read of whole messages. They are made together so that a click joins a read that is on its way. */
export const reading = (api: MailApi) => {
  const reads = { ...messageReads(api), ...threadReads(api) }
  return { ...reads, ...messageOpening(api, reads), ...absentMessages(api, reads) }
}
