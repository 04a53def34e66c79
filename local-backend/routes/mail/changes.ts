import { z } from 'zod'
import { type Answer, json } from '../../answers.ts'
import { changeIn, cursorText, readCursor } from '../../mail/cursors.ts'
import { emailRecord } from '../../mail/email-record.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { type MailboxChange, mailboxes } from '../../mail/mailboxes.ts'
import { notConnected } from '../../mail/missing-account.ts'
import { userRoute } from '../../router.ts'
import type { SampleMessage } from '../../sample/records.ts'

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

/** Gmail's full sync and an expired link look alike but for the status. */
const expired = ({ provider }: Mailbox): Answer =>
  json({ status: 1, message: 'History ID expired, full sync required' }, provider === 'gmail' ? 404 : 410)

/** Only what has changed. */
const updatesOf = (message: SampleMessage, before: SampleMessage) => ({
  ...(message.unread !== before.unread && { unread: message.unread }),
  ...(message.starred !== before.starred && { is_starred: message.starred }),
  ...(`${message.folderIds}` !== `${before.folderIds}` && {
    added_folder_ids: message.folderIds.filter(id => !before.folderIds.includes(id)),
    removed_folder_ids: before.folderIds.filter(id => !message.folderIds.includes(id)),
  }),
})

const changeRecord = (change: MailboxChange, kind: ReturnType<typeof changeIn>) => {
  if (change.type === 'snooze') return change.event
  const { message, mailbox } = change
  if (kind === 'added') return { type: kind, email: emailRecord(message, mailbox, false) }
  const updates = change.type === 'updated' ? updatesOf(message, change.before) : undefined
  return { type: kind, email_id: message.id, updates }
}

export default [
  userRoute('POST /api/vu-zodar/mailbox/emails/changes', (request, store) => {
    const asked = request.readBody(ChangesRequest)
    const mail = store.of(mailboxes)
    const mailbox = mail.find(asked.account_id)
    if (!mailbox) return notConnected()
    const cursor = readCursor(mailbox, asked.history_id)
    const since = cursor && mail.since(Number(asked.page_token ?? cursor.position))
    if (!since || !mail.since(cursor.position)) return expired(mailbox)

    const { folder = mailbox.findFolder('inbox') } = cursor
    const told = since
      .filter(change => change.mailbox === mailbox)
      .map(change => ({ change, kind: changeIn(cursor.folder, change) }))
      .filter(({ change, kind }) => (change.type === 'snooze' ? folder?.wellKnownName === 'inbox' : kind))
    const page = told.slice(0, asked.limit)
    const isLast = page.length === told.length
    const position = isLast ? mail.position : (page.at(-1)?.change.position ?? mail.position)
    return json({
      status: 0,
      changes: page.map(({ change, kind }) => changeRecord(change, kind)),
      history_id: folder && cursorText(mailbox, folder, position),
      page_token: isLast ? null : String(position),
    })
  }),

  /** "high" is for the two folders that people wait for. */
  userRoute('POST /api/vu-zodar/outlook/delta-links', (request, store) => {
    const { account_id: accountId, folders, priority } = request.readBody(DeltaLinksRequest)
    const mail = store.of(mailboxes)
    const mailbox = accountId ? mail.find(accountId) : mail.all.find(({ provider }) => provider === 'outlook')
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
