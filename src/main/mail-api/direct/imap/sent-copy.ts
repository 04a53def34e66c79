// The copy of a sent message in the Sent folder: uploaded from here, or found where the relay files it
// itself.

import type { FetchMessageObject, ImapFlow } from 'imapflow'
import type { NativeImap, SentCopyProbe } from '../native-imap.ts'
import { _fetchUids } from './fetch-messages.ts'
import { findByMessageId } from './find-by-message-id.ts'
import { isRefusal, refusalOf } from './refused-command.ts'
import type { ImapContext } from './session-context.ts'

const SENT_COPY_SCAN = 50
/** Wide enough for a slow upload and a clock that is a little off. */
const SENT_COPY_WINDOW_MS = 5 * 60_000

export const sentCopies = (context: ImapContext): Pick<NativeImap, 'appendSent' | 'findProviderSentCopy'> => {
  const { credentials } = context
  const uploads = new Map<string, ReturnType<NativeImap['appendSent']>>()

  /**
   * With one damaged message in the folder, a server may refuse the search. Two copies are then better than
   * none.
   */
  const isFiled = async (client: ImapFlow, messageId: string): Promise<boolean> => {
    try {
      return (await findByMessageId(client, credentials, messageId)).length > 0
    } catch (error) {
      if (isRefusal(error)) return false
      throw error
    }
  }

  const upload: NativeImap['appendSent'] = async (raw, messageId, role = 'sent') => {
    const folder = await context.destination(role)
    return context._afterMailChange(
      context._run('append_sent', folder, 'foreground', async client => {
        await client.mailboxOpen(folder)
        if (await isFiled(client, messageId)) return 'existing'
        if (!(await client.append(folder, raw, ['\\Seen']))) throw refusalOf(client, 'Sent copy failed')
        return 'appended'
      }),
    )
  }

  return {
    /**
     * A message that is sent again while its copy is being uploaded shares that upload, since a second one
     * would not find it in Sent yet.
     */
    appendSent: (raw, messageId, role) =>
      uploads.getOrInsertComputed(messageId, () =>
        upload(raw, messageId, role).finally(() => uploads.delete(messageId)),
      ),

    async findProviderSentCopy(probe) {
      const folder = await context.destination('sent')
      // Does not search, since the servers of such relays ignore text criteria.
      const newest = await context._run('find_sent_copy', folder, 'foreground', async client => {
        const { uidNext } = await client.mailboxOpen(folder, { readOnly: true })
        if (!Number.isSafeInteger(uidNext) || uidNext < 2) return []
        const from = Math.max(1, uidNext - SENT_COPY_SCAN)
        return _fetchUids(client, credentials, { from }, { envelope: true, internalDate: true })
      })
      const copy = newest.toSorted((a, b) => b.uid - a.uid).find(row => isCopyOf(probe, row))
      return copy?.envelope?.messageId ?? null
    },
  }
}

const isCopyOf = (probe: SentCopyProbe, { envelope, internalDate }: FetchMessageObject): boolean => {
  if (!envelope?.messageId) return false
  const { subject = '', to = [], cc = [], date = internalDate } = envelope
  const recipients = new Set([...to, ...cc].flatMap(({ address }) => address?.toLowerCase() || []))
  const wanted = new Set(probe.recipients.map(address => address.toLowerCase()))
  return (
    subject.trim() === probe.subject.trim() &&
    recipients.symmetricDifference(wanted).size === 0 &&
    Math.abs(new Date(date ?? Number.NaN).getTime() - probe.sentAtMs) <= SENT_COPY_WINDOW_MS
  )
}
