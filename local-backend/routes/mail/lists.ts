// Lists the messages or conversations of a folder page by page, and reports its changes.

import { z } from 'zod'
import { type Answer, json } from '../../answers.ts'
import { parseJson, readShape } from '../../http/request.ts'
import { assertProviderAdmits } from '../../mail/accounts.ts'
import { changeIn, cursorText, readCursor } from '../../mail/cursors.ts'
import { emailRecord } from '../../mail/email-record.ts'
import { isInFolder, type Mailbox } from '../../mail/mailbox.ts'
import { type Mailboxes, mailboxes } from '../../mail/mailboxes.ts'
import { notConnected } from '../../mail/missing-account.ts'
import { userRoute } from '../../router.ts'
import type { SampleFolder, SampleMessage } from '../../sample/records.ts'

/**
 * A sync_token selects the listing of changes, which ignores the dates, the filters and the page
 * token. The limit and include_body count in both listings. The int32 bound of wait_ms equals the
 * longest delay that a Node timer accepts.
 */
const ListRequest = z.object({
  account_id: z.string().optional(),
  folder_id: z.string().optional(),
  limit: z.int().positive().optional(),
  include_body: z.boolean().optional(),
  page_token: z.string().nullish(),
  sync_token: z.string().nullish(),
  wait_ms: z.int32().nonnegative().optional(),
  before_date: z.string().optional(),
  after_date: z.string().optional(),
  filters: z.object({ unread: z.boolean().optional(), flagged: z.boolean().optional() }).optional(),
})
type ListRequest = z.infer<typeof ListRequest>

type Messages = readonly SampleMessage[]

type Asked = Readonly<{ mail: Mailboxes; mailbox: Mailbox; folder: SampleFolder; request: ListRequest }>

/** Where the next page begins, and from which position on changes are reported. */
const PageToken = z.object({ position: z.number(), date: z.number(), id: z.string() })
type PageToken = z.infer<typeof PageToken>

const LARGEST_PAGE = 100
const DAY_MS = 86_400_000

/**
 * Caches of sorted messages. Every change gives a mailbox a new list, which is the key, so an entry is never
 * outdated.
 */
const threadsByState = new WeakMap<Messages, ReadonlyMap<string, Messages>>()
/**
 * The inner map is keyed by folder, because one list of messages serves all folders of its
 * mailbox. It becomes collectable together with that list.
 */
const foldersByState = new WeakMap<Messages, Map<SampleFolder, Messages>>()

const writePageToken = (token: PageToken): string => Buffer.from(JSON.stringify(token)).toString('base64url')
/**
 * Clients hand the token back as text, so it passes through the schema again before its fields are
 * compared with messages.
 */
const readPageToken = (token: string): PageToken =>
  readShape(PageToken, parseJson(Buffer.from(token, 'base64url').toString()))

/**
 * A larger limit is cut rather than refused: 250 gives 100, and no limit gives 50.
 */
const pageSize = ({ limit = 50 }: ListRequest): number => Math.min(limit, LARGEST_PAGE)

const threadRecords = (page: readonly SampleMessage[], mailbox: Mailbox) => {
  // The whole mailbox is grouped, not the folder, so the counts of a conversation include its
  // messages in other folders. Grouping keeps the order of the list, and the record takes the
  // first message of a thread as its latest.
  const members = threadsByState.getOrInsertComputed(mailbox.messages, messages =>
    Map.groupBy(messages, message => message.threadId),
  )
  const drafts = mailbox.folderId('drafts')
  // Several messages of one thread on a page produce the same key, so the thread appears once in
  // the result.
  return Object.fromEntries(
    page.map(({ threadId }) => {
      const thread = members.get(threadId) ?? []
      return [
        threadId,
        {
          account_id: mailbox.accountId,
          message_count: thread.length,
          unread_count: thread.filter(message => message.unread).length,
          has_draft: thread.some(message => message.folderIds.includes(drafts)),
          last_message_date: new Date(thread[0]?.date ?? 0).toISOString(),
          participants: [...new Set(thread.map(message => message.from.name))],
        },
      ]
    }),
  )
}

/**
 * Returns the time before which messages are listed. Gmail only compares days, and excludes the given one.
 */
const beforeMs = ({ provider }: Mailbox, date: string | undefined): number => {
  // For 15:00 UTC on the 10th, Gmail gets the start of the 10th, which leaves out that whole day,
  // while other providers list up to 15:00. Without a date the limit is Infinity, which the
  // rounding leaves unchanged.
  const ms = date ? Date.parse(date) : Number.POSITIVE_INFINITY
  return provider === 'gmail' ? Math.floor(ms / DAY_MS) * DAY_MS : ms
}

const listFolder = ({ mail, mailbox, folder, request }: Asked): Answer => {
  const { filters = {}, after_date: afterDate, include_body: withBody = true } = request
  const token = request.page_token ? readPageToken(request.page_token) : undefined
  const before = beforeMs(mailbox, request.before_date)
  const after = afterDate ? Date.parse(afterDate) : 0
  // Only membership in the folder is cached, because dates and filters differ between requests.
  // The total_count below is the length of this list, so it ignores the filters.
  const inFolder = foldersByState
    .getOrInsert(mailbox.messages, new Map())
    .getOrInsertComputed(folder, () => mailbox.messages.filter(message => isInFolder(message, folder)))
  // The iterator is lazy, so filtering stops once the page is full. The after date is inclusive
  // and the before date exclusive. After a token with date 1000 and id 'b', a message of date 1000
  // with id 'c' follows, but 'a' and 'b' do not. This relies on messages being sorted newest
  // first, then by rising id.
  const matches = inFolder
    .values()
    .filter(
      ({ id, date, unread, starred }) =>
        date < before &&
        date >= after &&
        (!filters.unread || unread) &&
        (!filters.flagged || starred) &&
        (!token || date < token.date || (date === token.date && id > token.id)),
    )
  // One message beyond the page shows whether more follow without going through the rest: a page
  // of 50 takes up to 51.
  const rest = matches.take(pageSize(request) + 1).toArray()
  const page = rest.slice(0, pageSize(request))
  const last = page.at(-1)
  // Later pages keep the position of the first one. Changes that happen while a client is paging
  // are thus reported by its first sync instead of being lost.
  const position = token?.position ?? mail.position
  const hasMore = page.length < rest.length
  return json({
    status: 0,
    emails: page.map(message => emailRecord(message, mailbox, withBody)),
    threads: threadRecords(page, mailbox),
    total_count: inFolder.length,
    has_more: hasMore,
    page_token: hasMore && last ? writePageToken({ position, date: last.date, id: last.id }) : null,
    sync_token: cursorText(mailbox, folder, position),
  })
}

/** Lists what has changed in the folder since the token. With `wait_ms`, waits for a change. */
const listChanges = async (asked: Asked, signal: AbortSignal): Promise<Answer> => {
  const { mail, mailbox, folder, request } = asked
  const position = readCursor(mailbox, request.sync_token)?.position ?? -1
  const isHere = (change: (typeof mail.changes)[number]) =>
    change.mailbox === mailbox && changeIn(folder, change) !== undefined
  // This is also true when the position is no longer remembered, since there is no list to search.
  // The next condition therefore asks for the list again, so that a stale token is answered
  // without waiting.
  const isIdle = !mail.since(position)?.some(isHere)
  if (mail.since(position) && isIdle && request.wait_ms)
    await mail.waitForChange(position, isHere, { timeoutMs: request.wait_ms, signal })

  // The list is read anew, because the wait may have brought changes. If it merely timed out, the
  // list is empty and the answer is an ordinary one without messages.
  const since = mail.since(position)?.filter(isHere)
  if (!since) {
    return json({ status: 'stale_sync_token', error_code: 'sync_token_expired', message: 'Sync anew' }, 409)
  }
  const page = since.slice(0, pageSize(request))
  const hasMore = page.length < since.length
  // Snoozes name no message and add no id. Several changes of one message collapse into a single
  // id.
  const ids = new Set(page.flatMap(change => (change.type === 'snooze' ? [] : change.message.id)))
  const present = mailbox.messages.filter(message => ids.has(message.id) && isInFolder(message, folder))
  // The present state decides, not the type of the change. A message that was moved to another
  // folder counts as deleted here, and one that was moved away and back counts as present.
  const deleted = ids.difference(new Set(present.map(message => message.id)))
  // With more to come, the next request continues after the last change of this page. Otherwise it
  // starts from the newest position, which also skips changes of other mailboxes and folders.
  const reached = hasMore ? (page.at(-1)?.position ?? position) : mail.position
  return json({
    status: 0,
    emails: present.map(message => emailRecord(message, mailbox, request.include_body ?? true)),
    deleted_ids: [...deleted],
    has_more: hasMore,
    sync_token: cursorText(mailbox, folder, reached),
    idle_used: isIdle && Boolean(request.wait_ms),
  })
}

export default [
  userRoute('POST /api/vu-zodar/mailbox/emails/sync', (received, store) => {
    const request = received.readBody(ListRequest)
    const mail = store.of(mailboxes)
    assertProviderAdmits(store, request.account_id)
    const mailbox = mail.find(request.account_id)
    if (!mailbox) return notConnected()
    const folder = mailbox.findFolder(request.folder_id ?? 'inbox')
    if (!folder) {
      const message = 'No folder of this mailbox has that id'
      return json({ status: 'invalid_folder_id', message }, 400)
    }
    const asked = { mail, mailbox, folder, request }
    // An empty sync token counts as none and lists the folder from its beginning.
    return request.sync_token ? listChanges(asked, received.signal) : listFolder(asked)
  }),
]
