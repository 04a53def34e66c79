// The change feed, from which clients update their cached Gmail and Outlook mail.

import { z } from 'zod'
import { type Answer, json } from '../../answers.ts'
import { assertProviderAdmits } from '../../mail/accounts.ts'
import { changeIn, cursorText, readCursor } from '../../mail/cursors.ts'
import { emailRecord } from '../../mail/email-record.ts'
import { isInFolder, type Mailbox } from '../../mail/mailbox.ts'
import { type MailboxChange, mailboxes } from '../../mail/mailboxes.ts'
import { notConnected } from '../../mail/missing-account.ts'
import { snoozes } from '../../mail/snoozes.ts'
import { userRoute } from '../../router.ts'
import type { SampleFolder, SampleMessage } from '../../sample/records.ts'

const ChangesRequest = z.object({
  account_id: z.string().optional(),
  history_id: z.string().optional(),
  page_token: z.string().nullish(),
  limit: z.int().positive().default(100),
})

const DeltaLinksRequest = z.object({
  account_id: z.string().optional(),
  folders: z.array(z.string()).optional(),
  priority: z.string().optional(),
})

const DELTA_FOLDERS = ['inbox', 'sentitems', 'drafts', 'junkemail', 'deleteditems', 'archive'] as const

/** The answer to an expired cursor, which has another status for Gmail than for Outlook. */
const expired = ({ provider }: Mailbox): Answer =>
  json({ status: 1, message: 'History ID expired, full sync required' }, provider === 'gmail' ? 404 : 410)

/** Lists the folders of a message. At Gmail the star is a label too. */
const placesOf = ({ folderIds, starred }: SampleMessage, { provider }: Mailbox): readonly string[] =>
  provider === 'gmail' && starred ? [...folderIds, 'STARRED'] : folderIds

/** Describes the fields that have changed. */
const updatesOf = (message: SampleMessage, before: SampleMessage, mailbox: Mailbox) => {
  const places = placesOf(message, mailbox)
  const placesBefore = placesOf(before, mailbox)
  return {
    ...(message.unread !== before.unread && { unread: message.unread }),
    ...(message.starred !== before.starred && { is_starred: message.starred }),
    ...(`${places}` !== `${placesBefore}` && {
      added_folder_ids: places.filter(id => !placesBefore.includes(id)),
      removed_folder_ids: placesBefore.filter(id => !places.includes(id)),
    }),
  }
}

/**
 * Describes a change for the feed. As with the providers, a new message is sent as it is now, and one that
 * has left since only as a deletion: clients do not apply a page in order, and read the feeds of folders at
 * different times.
 */
const changeRecord = (change: MailboxChange, folder: SampleFolder | undefined) => {
  if (change.type === 'snooze') return !folder || folder.wellKnownName === 'inbox' ? change.event : undefined
  const { message, mailbox } = change
  const type = changeIn(folder, change)
  if (type === 'deleted') return { type, email_id: message.id }
  const current = mailbox.find(message.id)
  if (!type || !current || (folder && !isInFolder(current, folder))) return undefined
  return type === 'updated' && change.type === 'updated'
    ? { type, email_id: message.id, updates: updatesOf(message, change.before, mailbox) }
    : { type, email: emailRecord(current, mailbox, false) }
}

export default [
  userRoute('POST /api/vu-zodar/mailbox/emails/changes', (request, store) => {
    const asked = request.readBody(ChangesRequest)
    const mail = store.of(mailboxes)
    assertProviderAdmits(store, asked.account_id)
    const mailbox = mail.find(asked.account_id)
    if (!mailbox) return notConnected()
    const cursor = readCursor(mailbox, asked.history_id)
    const start = asked.page_token ? readCursor(mailbox, asked.page_token) : cursor
    const since = start && mail.since(start.position)
    if (!since || !cursor || !mail.since(cursor.position)) return expired(mailbox)

    const told = since
      .filter(change => change.mailbox === mailbox)
      .map(change => ({ position: change.position, record: changeRecord(change, cursor.folder) }))
      .filter(({ record }) => record)
    const page = told.slice(0, asked.limit)
    const isLast = page.length === told.length
    const position = isLast ? mail.position : (page.at(-1)?.position ?? mail.position)
    const { folder = mailbox.findFolder('inbox') } = cursor
    const standing =
      isLast && folder?.wellKnownName === 'inbox' ? store.of(snoozes).listRepeatedEvents(mailbox) : []
    // A page token is a valid cursor too, because clients may store Outlook's next link as the cursor of the
    // folder.
    const next = folder && cursorText(mailbox, folder, position)
    return json({
      status: 0,
      changes: [...page.map(({ record }) => record), ...standing],
      history_id: next,
      page_token: isLast ? null : next,
    })
  }),

  /** Returns new cursors for Outlook folders. "high" asks only for the two most important ones. */
  userRoute('POST /api/vu-zodar/outlook/delta-links', (request, store) => {
    const { account_id: accountId, folders, priority } = request.readBody(DeltaLinksRequest)
    const mail = store.of(mailboxes)
    const mailbox = accountId ? mail.find(accountId) : mail.all.find(({ provider }) => provider === 'outlook')
    assertProviderAdmits(store, mailbox?.accountId ?? accountId)
    if (mailbox?.provider !== 'outlook') return notConnected()
    const asked = folders ?? (priority === 'high' ? DELTA_FOLDERS.slice(0, 2) : DELTA_FOLDERS)
    const found = asked.map(name => [name, mailbox.findFolder(name)] as const)
    return json({
      status: 0,
      delta_links: Object.fromEntries(
        found.flatMap(([name, folder]) =>
          folder ? [[name, cursorText(mailbox, folder, mail.position)]] : [],
        ),
      ),
      failed_folders: found.filter(([, folder]) => !folder).map(([name]) => name),
    })
  }),
]
