// Finds messages of a conversation that were never listed here. A device lists the newest part of a folder
// first, so older ones can be missing.

import { canonicalImapRfcThreadId, parseImapRfcThreadId } from '#shared/mail/imap-thread-ids.ts'
import { IMAP_THREAD_MEMBER_LIMIT } from '#shared/mail/limits.ts'
import { identityInFolder } from '../message-ref.ts'
import { decodeMessages } from '../mime/decode-message.ts'
import type { NativeImap } from '../native-imap.ts'
import { _fetch } from './fetch-messages.ts'
import { examineFolder } from './open-folder.ts'
import { searchUids } from './search-uids.ts'
import type { ImapContext } from './session-context.ts'
import { searchThreadHeaders } from './thread-members.ts'

export const earlierMembers = ({
  credentials,
  _runReading,
}: ImapContext): Pick<NativeImap, 'findEarlierMembers'> => ({
  async findEarlierMembers(threadId, path, refs) {
    const { account_id: accountId, search_scope } = credentials
    const root = parseImapRfcThreadId(threadId)?.root
    // Refs for which identityInFolder gives nothing are skipped. At least one must remain, since
    // Math.min of no UIDs is Infinity and the search would have no upper end.
    const known = refs.flatMap(ref => identityInFolder(accountId, path, ref) ?? [])
    if (!root || known.length === 0 || search_scope === 'none') return []
    const rows = await _runReading('earlier_members', path, 'foreground', async (client, { readRows }) => {
      const { validity } = await examineFolder(client, path)
      // UIDs compare only under the same UIDVALIDITY. If even one known message has another, the
      // range below would mean nothing, so the result is empty.
      if (known.some(message => message.validity !== validity)) return []
      // The search ends just below the lowest known UID: with 40 and 52 known, it covers 1 to 39.
      const upper = Math.min(...known.map(({ uid }) => uid)) - 1
      const hits = await searchUids(
        client,
        { deleted: false, ...searchThreadHeaders(root) },
        { lower: 1, upper },
      )
      // Some servers ignore the headers and return all mail.
      return _fetch(readRows, hits.slice(-IMAP_THREAD_MEMBER_LIMIT), { includeBody: false })
    })
    // Rows exist only if the check above passed, so the first known validity is also the folder's.
    const emails = await decodeMessages(rows, path, known[0]?.validity ?? 0, credentials)
    const ownThreadId = canonicalImapRfcThreadId(threadId, accountId)
    // Hits can belong to other conversations, so a message counts only if its decoded thread id
    // equals the canonical one.
    return emails.filter(email => email.threadId === ownThreadId).map(({ id }) => id)
  },
})
