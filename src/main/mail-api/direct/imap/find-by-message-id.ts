import type { ImapFlow } from 'imapflow'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { _fetchUids } from './fetch-messages.ts'
import { searchUids } from './search-uids.ts'

const MAX_CHECKED_HITS = 100

/**
 * Returns the UIDs in the open folder with this Message-ID, in ascending order. The search also finds longer
 * ids that contain it, so the hits are checked. Some servers ignore the id and return all mail; what has
 * just been filed is among the newest.
 */
export const findByMessageId = async (
  client: ImapFlow,
  credentials: MailCredentials,
  messageId: string,
): Promise<readonly number[]> => {
  const hits = await searchUids(client, { header: { 'Message-ID': messageId } })
  const rows = await _fetchUids(client, credentials, hits.slice(-MAX_CHECKED_HITS), { envelope: true })
  return rows
    .filter(({ envelope }) => envelope?.messageId === messageId)
    .map(({ uid }) => uid)
    .sort((a, b) => a - b)
}
