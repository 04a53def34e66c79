/*
 * Runs mail actions against a local backend and checks the state they leave, the requests they
 * send and the errors that reach the caller. The `ACTIONS` table drives one loop per provider,
 * which compares the lists, the unread counts and the change feed after each action. `QUEUED` and
 * `BAD_ANSWERS` are crossed, so that each listed action meets each listed answer. Other tests
 * cover conversations, batches, write times and malformed requests, and call the parsing helpers
 * directly where no request is needed.
 */
import { describe, expect, test } from 'vitest'
import { type Answer, json, ok } from '#local-backend/answers.ts'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { targetOf } from '#tests/support/app/message-target.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import type { EmailApiService } from '../email-api-service.ts'
import { createTransport } from '../transport/transport.ts'
import { mergeBatchResult } from './batch-result.ts'
import { type MessageTarget, threadActionSourceFolderId } from './single-actions.ts'
import { parseComputedAt, parseWriteTiming, writeTimingOf } from './write-timing.ts'

/**
 * Also serves as a prefix: the tests append the path of one action, such as `/archive-batch`.
 */
const EMAILS = 'POST /api/vu-zodar/emails'
const THREAD_ACTION = 'POST /api/vu-zodar/mailbox/thread/action'

/**
 * Holds what single, conversation and folder actions need, so that one value fits all rows of the
 * tables.
 */
type Target = MessageTarget & Readonly<{ threadId: string; folderId: string }>
type Act = (api: EmailApiService, target: Target) => Promise<unknown>
/**
 * `place` is one of `PLACES`, or "nowhere" for a message that is deleted for good. The test turns
 * it into a folder id for each provider.
 */
type State = Readonly<{ place: string; unread: boolean; isStarred: boolean }>

const PLACES = ['inbox', 'archive', 'spam', 'trash', 'own'] as const
/**
 * The state in which a message is delivered, unless the row's `before` replaces a part of it. An
 * action that sets a mark back needs such a start, or it would change nothing.
 */
const FRESH: State = { place: 'inbox', unread: true, isStarred: false }

/** `folderId` is a folder of the user's own. */
const ACTIONS: readonly [string, Act, after: Partial<State>, before?: Partial<State>][] = [
  ['markRead', (api, target) => api.markRead({ ...target, isRead: true }), { unread: false }],
  [
    'unread',
    (api, target) => api.markRead({ ...target, isRead: false }),
    { unread: true },
    { unread: false },
  ],
  ['star', (api, target) => api.toggleStar({ ...target, isStarred: true }), { isStarred: true }],
  ['archive', (api, target) => api.archive(target), { place: 'archive' }],
  ['moveToJunk', (api, target) => api.moveToJunk(target), { place: 'spam' }],
  ['moveToInbox', (api, target) => api.moveToInbox(target), { place: 'inbox' }, { place: 'spam' }],
  ['moveToFolder', (api, target) => api.moveToFolder(target), { place: 'own' }],
  ['deleteEmail', (api, target) => api.deleteEmail(target), { place: 'trash' }],
  [
    'deleteEmail in the trash',
    (api, target) => api.deleteEmail({ ...target, folderWellKnownName: 'trash' }),
    { place: 'nowhere' },
    { place: 'trash' },
  ],
  ['markReadBatch', (api, target) => api.markReadBatch([target], true), { unread: false }],
  [
    'markUnreadBatch',
    (api, target) => api.markReadBatch([target], false),
    { unread: true },
    { unread: false },
  ],
  [
    'unstar',
    (api, target) => api.toggleStarBatch([target], false),
    { isStarred: false },
    { isStarred: true },
  ],
  ['archiveBatch', (api, target) => api.archiveBatch([target]), { place: 'archive' }],
  ['moveToFolderBatch', (api, target) => api.moveToFolderBatch([target], target.folderId), { place: 'own' }],
  ['deleteBatch, named twice', (api, target) => api.deleteBatch([target, target]), { place: 'trash' }],
  [
    'deleteBatch, repeated',
    (api, target) => api.deleteBatch([target]).then(() => api.deleteBatch([target])),
    { place: 'trash' },
  ],
  [
    'deleteEmail, repeated',
    (api, target) => api.deleteEmail(target).then(() => api.deleteEmail(target)),
    { place: 'trash' },
  ],
  ['threadArchive', (api, target) => api.threadArchive(target), { place: 'archive' }],
  ['threadTrash', (api, target) => api.threadTrash(target), { place: 'trash' }],
  ['threadMove', (api, target) => api.threadMove(target), { place: 'own' }],
  ['markFolderAllRead', (api, target) => api.markFolderAllRead(target), { unread: false }, { place: 'own' }],
]

describe.each(['gmail', 'outlook'] as const)('at %s', provider => {
  // All actions run in turn on the same mailbox, so the messages of earlier rows remain in its
  // folders. Rows are therefore found by id, and a count is compared with the unread rows of the
  // same list and not with a fixed number.
  test('lists, unread counts and the change feed agree after each action', async () => {
    const { api, mail } = await openMailApi({ messagesPerMailbox: 5 })
    const mailbox = mail.of(provider)
    const { accountId } = mailbox
    const ownId = mailbox.folders.find(({ name }) => name === 'Clients')?.id ?? ''
    const idOf = (place: string) => (place === 'own' ? ownId : (mailbox.findFolder(place)?.id ?? ''))
    // The limit must exceed the contents of a folder, since a shortened list would show fewer
    // unread rows than the count includes. Five messages and one more for each action stay well
    // below 100.
    const list = (place: string) =>
      api.listEmails({ accountId, folderId: idOf(place), includeBody: false, limit: 100 })

    for (const [name, act, changes, start] of ACTIONS) {
      const before = { ...FRESH, ...start }
      // `place` is split off because it decides which list must contain the message, while `marks`
      // is compared with the row itself. For "archive", `place` is "archive" and `marks` is `{
      // unread: true, isStarred: false }`.
      const { place, ...marks } = { ...before, ...changes }
      const { id, threadId } = mailbox.deliver({
        folderIds: [idOf(before.place)],
        unread: before.unread,
        starred: before.isStarred,
      })
      // Taken after the delivery and before the action, so that the feed reports the action and
      // not the arrival of the message.
      const historyId = (await list(before.place)).syncToken ?? ''
      await act(api, { ...targetOf(mailbox, { id }), threadId, folderId: ownId })

      const counts = (await api.getUnreadCounts())[accountId] ?? {}
      // Goes through all places and not just the expected one, so that a message left behind in
      // its old folder is noticed too.
      for (const listed of PLACES) {
        const { emails } = await list(listed)
        // Gmail has no archive of its own: mail under a label of the user is also archived.
        const isThere = listed === place || (provider === 'gmail' && listed === 'archive' && place === 'own')
        const rows = emails.filter(email => email.id === id)
        // `toMatchObject` also compares the length of arrays, so the empty array demands that the
        // message is not listed at all.
        expect(rows, `${name}: ${listed}`).toMatchObject(isThere ? [marks] : [])
        if (provider === 'outlook' || listed !== 'archive')
          expect(counts[idOf(listed)], `${name}: ${listed}`).toBe(emails.filter(email => email.unread).length)
      }

      const feed = await api.fetchChanges({ accountId, historyId })
      // What the feed must say depends on the move. A message that stays in its folder gets a
      // patch with only the altered mark, so "markRead" gives `[false, undefined]`. A move in
      // Outlook is reported as a deletion, as is a removal for good with both providers. Other
      // moves in Gmail give a patch that names the folder left behind.
      const patch = feed.updated.find(({ emailId }) => emailId === id)?.patch
      // Gmail stores a star as a label.
      if (place === before.place)
        expect([patch?.unread, patch?.is_starred], name).toEqual([changes.unread, changes.isStarred])
      else if (provider === 'outlook' || place === 'nowhere') expect(feed.deleted, name).toEqual([id])
      else expect(patch, name).toMatchObject({ removed_folder_ids: [idOf(before.place)] })
    }
  })
})

test('an action on a conversation affects its members in the folder for Outlook, and all of them for Gmail', async () => {
  const { api, mail } = await openMailApi({ messagesPerMailbox: 5 })
  const trashed = async (provider: 'gmail' | 'outlook') => {
    const mailbox = mail.of(provider)
    const { accountId } = mailbox
    const first = mailbox.deliver()
    // The reply lies in the sent folder, so only one of the two members is in the inbox, which the
    // action names as its source. That is why the expected numbers below differ between the
    // providers.
    const { threadId } = mailbox.deliver({ previous: first, folderIds: [mailbox.folderId('sent')] })
    await api.threadTrash({ accountId, threadId, sourceFolderId: mailbox.folderId('inbox'), memberIds: [] })
    return mailbox.thread(threadId).filter(({ folderIds }) => folderIds.includes(mailbox.folderId('trash')))
  }
  expect(await trashed('outlook')).toHaveLength(1)
  expect(await trashed('gmail')).toHaveLength(2)

  // The same folder name can count for one kind of account and not for another: "group-1" is
  // dropped for Outlook and kept for IMAP, while the snoozed name is dropped for both.
  const sourcesAt = (accountId: string) =>
    ['Work', '__vedovud_snoozed', 'group-1', ''].map(folder =>
      threadActionSourceFolderId(accountId, undefined, folder),
    )
  expect(sourcesAt('outlook-a@x.example')).toEqual(['Work', undefined, undefined, undefined])
  expect(sourcesAt('imap-a@x.example')).toEqual(['Work', undefined, 'group-1', undefined])
})

test('twenty messages of two accounts need one request, and a missing one fails alone', async () => {
  const { api, mail, backend } = await openMailApi({ messagesPerMailbox: 5 })
  const items = [mail.of('gmail'), mail.of('outlook')].flatMap(mailbox =>
    Array.from({ length: 10 }, () => targetOf(mailbox, mailbox.deliver())),
  )
  // The ten Gmail messages come first in `items`, so `gone` belongs to Gmail and nineteen others
  // remain.
  const [gone, ...others] = items.map(({ emailId }) => emailId)
  mail.of('gmail').remove(gone ?? '')
  const startedAt = Date.now()

  const result = await api.markReadBatch(items, true)
  // `toEqual` also fixes the order: the successes come back in the order in which they were
  // requested, without a gap for the failed one.
  expect(result.success).toEqual(others)
  expect(result.failed).toMatchObject([{ emailId: gone, errorCode: 'email_not_found', retryable: false }])
  expect(result.timing?.providerRequestStartedAt).toBeGreaterThanOrEqual(startedAt)
  // The deliveries and the removal act on the mailboxes directly, so the batch is the only request
  // that is counted.
  expect(backend.requests.all).toHaveLength(1)
})

test('a batch for an account that has signed us out changes nothing, and the queue gets the reason', async () => {
  const { api, mail, backend } = await openMailApi({ messagesPerMailbox: 5 })
  const [signedOut, other] = [mail.of('gmail'), mail.of('outlook')].map(mailbox =>
    targetOf(mailbox, mailbox.deliver()),
  )
  if (!signedOut || !other) throw new Error('Two mailboxes are missing')
  // Only the Gmail account loses its grant. The Outlook message in the same batch must still be
  // marked.
  backend.store.of(accountTroubles).set(signedOut.accountId, { isGrantRevoked: true })
  expect(await api.markReadBatch([signedOut, other], true)).toMatchObject({
    success: [other.emailId],
    failed: [{ emailId: signedOut.emailId, errorCode: 'needs_reauth', retryable: false }],
  })
  // Read from the mailbox itself, since the answer alone would not show whether the message was
  // changed.
  expect(mail.of('gmail').find(signedOut.emailId)?.unread).toBe(true)
})

test('a batch answer keeps the data that the queue needs for each message, even when merged', async () => {
  const { api, backend } = await openMailApi()
  // The same pair of times, once in the backend's names and once as parsed: `times(20)` must come
  // out as `timing(20)`, that is 20 and 21.
  const times = (start: number) => ({ provider_request_started_at: start, accepted_at: start + 1 })
  const timing = (start: number) => ({ providerRequestStartedAt: start, acceptedAt: start + 1 })
  // A success may be a bare id or a record with times of its own. Entries without an id are
  // dropped: the empty record, the number 7, the failure "Of nobody" and the bare text "e". A wait
  // of 0 seconds is valid and kept for `c`, while -1 is left out for `d`, where `error` also wins
  // over `reason`.
  const results = {
    success: ['a', { email_id: 'b', ...times(20) }, {}, 7],
    failed: [
      { email_id: 'c', error_code: 'busy', retryable: true, retry_after_seconds: 0, reason: 'Later' },
      { email_id: 'd', retry_after_seconds: -1, error: 'No', reason: 'Other' },
      { error: 'Of nobody' },
      'e',
    ],
  }
  // The times at the top apply to entries without their own, so `a` gets 10 and 11, while `b`
  // keeps 20 and 21.
  backend.faults.plan(`${EMAILS}/archive-batch`, { answer: ok({ results, ...times(10) }) })
  // An empty list is still posted, so the planned answer comes back. After the merge the times
  // exist per message only, as a single pair could not describe two batches.
  expect(mergeBatchResult({ success: [], failed: [] }, await api.archiveBatch([]))).toEqual({
    success: ['a', 'b'],
    failed: [
      { emailId: 'c', errorCode: 'busy', retryable: true, retryAfterSeconds: 0, message: 'Later' },
      { emailId: 'd', message: 'No' },
    ],
    timingByEmailId: { a: timing(10), b: timing(20) },
  })
})

test('times of the backend are read in every format, and never corrected', async () => {
  const read = (start: unknown, end: unknown) =>
    parseWriteTiming({ provider_request_started_at: start, accepted_at: end })
  // A text of digits counts as milliseconds, and a date without a zone as UTC, which gives 2000
  // here. `Date` alone would take it as local time, and the result would depend on the machine.
  expect(read('1000', '1970-01-01T00:00:02')).toEqual({ providerRequestStartedAt: 1000, acceptedAt: 2000 })
  // An end before the start, an absent end or an unreadable start drops the whole pair, so no half
  // of a timing is left.
  expect([read(2, 1), read(1, undefined), read('soon', 1), read('', 1)]).toEqual(Array(4).fill(undefined))
  // Here the entries are independent: the unreadable ones are left out, and `a` remains.
  expect(parseComputedAt({ computed_at: { a: 5, b: 'never', c: null } })).toEqual({ a: 5 })

  const { api, mail } = await openMailApi({ messagesPerMailbox: 5 })
  const mailbox = mail.of('gmail')
  const startedAt = Date.now()
  const result = await api.archive(targetOf(mailbox, mailbox.deliver()))
  expect(writeTimingOf(result)?.providerRequestStartedAt).toBeGreaterThanOrEqual(startedAt)
})

const page = (status: number): Answer => ({ status, headers: { 'content-type': 'text/html' }, body: '<p>No' })
const envelope = (status: number): Answer => json({ status: 1, error: 'refused' }, status)
/**
 * JSON without the fields of an envelope. It even names a success, which must not count when the
 * HTTP status reports an error.
 */
const otherJson = (status: number): Answer => json({ results: { success: ['a'] } }, status)

/**
 * For a 4xx, the form of the body decides. The `error` of an envelope becomes the code, other JSON
 * gets a code made from the status, and a page with a 403 or 404 is treated like a 5xx and marked
 * with `edgeNotDelivered`. For a 5xx, the body makes no difference. Seven single rows and two
 * statuses with three bodies each make 13 answers.
 */
const BAD_ANSWERS: readonly [Answer, error: object][] = [
  [envelope(403), { code: 'refused' }],
  [envelope(404), { code: 'refused', httpStatus: undefined }],
  [otherJson(403), { code: 'HTTP_403' }],
  [otherJson(404), { code: 'http_404', httpStatus: undefined }],
  [page(403), { code: 'http_5xx', edgeNotDelivered: true }],
  [page(404), { code: 'http_5xx', edgeNotDelivered: true }],
  [page(429), { code: 'rate_limited' }],
  ...[500, 502].flatMap(httpStatus =>
    [envelope, otherJson, page].map((answer): [Answer, object] => [
      answer(httpStatus),
      { code: 'http_5xx', httpStatus },
    ]),
  ),
]

/**
 * Each action stands beside the endpoint that its request must reach, because the bad answer is
 * planned there.
 */
const QUEUED: readonly [Endpoint, Act][] = [
  [`${EMAILS}/archive`, (api, target) => api.archive(target)],
  [`${EMAILS}/archive-batch`, (api, target) => api.archiveBatch([target])],
  [`${EMAILS}/delete`, (api, target) => api.deleteEmail(target)],
  [`${EMAILS}/report-phishing`, (api, target) => api.reportPhishing(target)],
  [THREAD_ACTION, (api, target) => api.threadArchive(target)],
]

test('no change treats a bad answer as success, and a 5xx always fails, whatever its body says', async () => {
  const { api, backend } = await openMailApi()
  // The ids need not belong to a real message, since a planned answer replaces the backend's own.
  const target = {
    emailId: 'a',
    accountId: 'gmail-a@x.example',
    accountEmail: '',
    threadId: 't',
    folderId: '',
  }
  for (const [endpoint, act] of QUEUED) {
    for (const [answer, error] of BAD_ANSWERS) {
      backend.faults.plan(endpoint, { answer })
      await expect(act(api, target), `${endpoint} ${JSON.stringify(answer)}`).rejects.toMatchObject(error)
    }
  }
  // Five actions with 13 answers each make 65 requests, so none of these failures is repeated
  // within the call.
  expect(backend.requests.all).toHaveLength(QUEUED.length * BAD_ANSWERS.length)
})

test('the backend refuses invalid ids and malformed bodies, and changes nothing', async () => {
  const { mail, auth, environment } = await openMailApi({ messagesPerMailbox: 5 })
  const mailbox = mail.of('outlook')
  const { id, threadId } = mailbox.deliver()
  // Ids of a message that exists. A row that spreads them is refused for what it adds or replaces,
  // and not because the message is unknown.
  const message = { account_id: mailbox.accountId, email_id: id, thread_id: threadId }
  // Copied after the delivery, while `mail.position` is read anew at the end. Equal values show
  // that no refused request has changed the mail.
  const { position } = mail
  // The status depends on what is wrong: 403 for a foreign account id, 404 for an id that names
  // nothing, and 400 for a body with an absent or invalid field. The encoded slashes in
  // `..%2F..%2Fa` must not lead to another path.
  const refused: readonly [path: string, body: object, status: number][] = [
    ['emails/archive', { ...message, email_id: `../${id}` }, 404],
    ['emails/archive', { ...message, account_id: `../${mailbox.accountId}` }, 403],
    ['emails/read', { ...message, email_id: '../../etc/passwd' }, 404],
    ['emails/move-to-folder', { ...message, folder_id: '../inbox' }, 400],
    ['emails/mark-read', { ...message, is_read: 'yes' }, 400],
    ['emails/delete-batch', { items: [id] }, 400],
    ['emails/read-batch', { ...message, email_ids: id }, 400],
    ['emails/open', [], 400],
    ['mailbox/thread/action', { ...message, action: 'move_to_folder' }, 400],
    ['mailbox/thread/action', { ...message, action: 'trash', source_folder_id: '../inbox' }, 400],
    ['mailbox/imap-smtp/accounts/..%2F..%2Fa/folders', { name: 'New' }, 404],
    ['respond-calendar-invite', { email_id: id, platform: 'outlook', response: 'MAYBE' }, 400],
    ['contacts/search', { query: 5 }, 400],
  ]
  // Posts through a bare transport, since the typed methods of the API would not accept such
  // bodies, and the plain HTTP status can be compared.
  const transport = createTransport({ auth, environment })
  for (const [path, body, status] of refused) {
    const client = await transport.post('test', `/api/vu-zodar/${path}`, body)
    expect(client.status, `${path} ${JSON.stringify(body)}`).toBe(status)
  }
  expect(mail.position).toBe(position)
})
