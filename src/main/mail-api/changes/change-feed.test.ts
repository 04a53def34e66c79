/*
 * Runs the change feed of each provider against a local backend and checks the pages that callers
 * get. The usual course is to take a cursor, change the mailbox on the server's side, and then
 * read pages until none is left. For answers that the backend would not give by itself, a planned
 * fault replaces the next answer on a path, so it has to be planned before the request is made.
 * The cases cover ordinary changes, partial messages, held IMAP requests, expired cursors, usage
 * events and answers without a list.
 */
import { expect, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import type { EmailApiService } from '../email-api-service.ts'
import type { ChangesPage } from './changes-page.ts'

/**
 * Gmail and Outlook changes are read from this path. IMAP changes come from the path below.
 */
const CHANGES = 'POST /api/vu-zodar/mailbox/emails/changes'
const LIST = 'POST /api/vu-zodar/mailbox/emails/sync'

/**
 * Returns the cursor of the inbox as it is now, so changes made after this call are the ones that
 * the feed reports. Outlook hands it out as a delta link, the others as the sync token of a
 * listing.
 */
const cursorOf = async (api: EmailApiService, { accountId, provider }: Mailbox): Promise<string> => {
  if (provider === 'outlook') {
    const { deltaLinks } = await api.getOutlookDeltaLinks({ accountId, afterDate: new Date(0).toISOString() })
    return deltaLinks.inbox ?? ''
  }
  return (await api.listEmails({ accountId, folderId: 'inbox', limit: 1 })).syncToken ?? ''
}

/** Reads all pages since a cursor, like the sync engine. */
const wholeCycle = async (
  api: EmailApiService,
  accountId: string,
  historyId: string,
): Promise<ChangesPage & { pages: number }> => {
  // The first request has no page token, and each later one sends that of the page before. The
  // historyId stays the same for the whole cycle, and only the last page's newHistoryId is handed
  // on. The limit of 2 forces several pages, and imapWaitForChanges is false so that an IMAP
  // request is not held.
  const pages: ChangesPage[] = []
  do {
    const pageToken = pages.at(-1)?.pageToken ?? undefined
    const params = { accountId, historyId, pageToken, limit: 2, imapWaitForChanges: false }
    pages.push(await api.fetchChanges(params))
  } while (pages.at(-1)?.pageToken)
  return {
    added: pages.flatMap(page => page.added),
    updated: pages.flatMap(page => page.updated),
    deleted: pages.flatMap(page => page.deleted),
    snoozeEvents: pages.flatMap(page => page.snoozeEvents),
    newHistoryId: pages.at(-1)?.newHistoryId ?? '',
    pageToken: null,
    pages: pages.length,
  }
}

const inboxOf = (mailbox: Mailbox) =>
  mailbox.messages.filter(message => message.folderIds.includes(mailbox.folderId('inbox')))

test.each(['gmail', 'outlook'] as const)(
  '%s reports what is new, changed, deleted and snoozed',
  async provider => {
    const { api, mail } = await openMailApi()
    const mailbox = mail.of(provider)
    const { accountId } = mailbox
    // Three different messages, so that each change below can be recognised by its id.
    const [read, moved, removed] = inboxOf(mailbox)
    // Has to come before the changes, or they would lie behind the cursor and not be reported.
    const cursor = await cursorOf(api, mailbox)

    const delivered = mailbox.deliver({ attachments: [] })
    mailbox.update(read?.id ?? '', { unread: !read?.unread })
    mailbox.update(moved?.id ?? '', { folderIds: [mailbox.folderId('trash')] })
    mailbox.remove(removed?.id ?? '')
    mailbox.announceSnooze({
      type: 'snooze_removed_from_inbox',
      thread_id: 'thread',
      snoozed_until: '2027-01-02 08:00:00',
      version: 3,
    })
    const cycle = await wholeCycle(api, accountId, cursor)

    // Five changes were made: one delivery, two updates, one removal and one snooze event. At two
    // to a page that makes 2 + 2 + 1, so three pages.
    expect(cycle.pages).toBe(3)
    expect(cycle.added.map(({ id }) => id)).toEqual([delivered.id])
    // The message was delivered without attachments, but the feed drops a false value here and
    // does not state it as a fact.
    expect(cycle.added[0]).not.toHaveProperty('hasAttachments')
    // Only the changed field is in the patch, so the caller can keep the rest of what it has
    // stored.
    expect(cycle.updated).toContainEqual({ emailId: read?.id, patch: { unread: !read?.unread } })
    expect(cycle.deleted).toContain(removed?.id)
    expect(cycle.snoozeEvents).toMatchObject([
      { threadId: 'thread', snoozedUntil: '2027-01-02T08:00:00.000Z', version: 3, accountEmail: null },
    ])
    // A moved message has other labels at one provider, and has left the folder at the other.
    const toTrash = {
      emailId: moved?.id,
      patch: { removed_folder_ids: ['INBOX'], added_folder_ids: ['TRASH'] },
    }
    if (provider === 'gmail') expect(cycle.updated).toContainEqual(toTrash)
    else expect(cycle.deleted).toContain(moved?.id)

    // Reading again from the new cursor has to find nothing. Otherwise the same changes would be
    // applied in every cycle.
    const next = await api.fetchChanges({ accountId, historyId: cycle.newHistoryId })
    expect(next).toMatchObject({ added: [], updated: [], deleted: [], snoozeEvents: [], pageToken: null })
  },
)

test('a message that Outlook sends again without date and sender only changes the known one', async () => {
  const { api, mail, backend } = await openMailApi({ messagesPerMailbox: 1 })
  // Has neither date nor sender, which is the mark of a partial message. Of its fields only isRead
  // holds a value worth keeping: null, the empty list and the attachment flag must not reach the
  // patch.
  const fragment = { id: 'known', isRead: true, subject: null, from: null, to: [], has_attachments: false }
  const changes = [{ type: 'added', email: fragment }]
  const fetchAt = (provider: 'gmail' | 'outlook') => {
    backend.faults.plan(CHANGES, { answer: json({ status: 0, changes, history_id: '2' }) })
    return api.fetchChanges({ accountId: mail.of(provider).accountId, historyId: '1' })
  }
  // The entry moves from added to updated, so the subject and sender already stored are not
  // cleared.
  expect(await fetchAt('outlook')).toMatchObject({
    added: [],
    updated: [{ emailId: 'known', patch: { isRead: true } }],
  })
  // The same body for a Gmail account stays a new message, since the test for partial messages
  // applies to Outlook accounts only.
  expect(await fetchAt('gmail')).toMatchObject({ added: [{ id: 'known' }], updated: [] })
})

test('an IMAP folder returns whole messages, and holds the request for the inbox until something is new', async () => {
  const { api, mail, backend } = await openMailApi()
  const mailbox = mail.of('imap')
  const { accountId } = mailbox
  const [moved, removed, marked] = inboxOf(mailbox)
  const cursor = await cursorOf(api, mailbox)
  mailbox.update(moved?.id ?? '', { folderIds: ['Archive'] })
  mailbox.remove(removed?.id ?? '')
  mailbox.update(marked?.id ?? '', { starred: !marked?.starred })
  const cycle = await wholeCycle(api, accountId, cursor)
  // Three changes at two to a page make two pages.
  expect(cycle.pages).toBe(2)
  // For a single folder, a message moved elsewhere looks the same as one that was removed.
  expect(cycle.deleted).toEqual([moved?.id, removed?.id])
  // The starred message comes back whole under added, not as a patch, and with its preview text.
  expect(cycle.added).toMatchObject([
    { id: marked?.id, isStarred: !marked?.starred, snippet: marked?.snippet },
  ])
  expect(backend.requests.to(LIST).at(-1)?.json()).not.toHaveProperty('wait_ms')

  // Not awaited here: the request has to be pending when the message is delivered. It leaves out
  // imapWaitForChanges and the folder, so it is for the inbox and may be held.
  const held = api.fetchChanges({ accountId, historyId: cycle.newHistoryId })
  // The fourth request on this path: one for the cursor, two for the pages of the cycle, and now
  // the held one.
  expect((await backend.requests.waitFor(LIST, 4)).json()).toMatchObject({ wait_ms: 25_000 })
  const start = performance.now()
  const delivered = mailbox.deliver()
  expect((await held).added.map(({ id }) => id)).toEqual([delivered.id])
  // Without news the request is held for 25 s.
  expect(performance.now() - start).toBeLessThan(15_000)
})

test('an expired cursor is reported together with the back-off of the server', async () => {
  const { api, mail, backend } = await openMailApi()
  for (const mailbox of mail.all) {
    // Read before the cursors are expired, so it is one that the server really issued.
    const historyId = await cursorOf(api, mailbox)
    mail.expireCursors()
    // Each provider has its own HTTP status for an expired cursor, but callers see the same code,
    // history_expired.
    const httpStatus = { gmail: 404, outlook: 410, imap: 409 }[mailbox.provider]
    const failure = api.fetchChanges({ accountId: mailbox.accountId, historyId })
    await expect(failure).rejects.toMatchObject({ code: 'history_expired', httpStatus })
  }
  const { accountId } = mail.of('gmail')
  // Plans one answer, sends one request and returns the rejection for matching. The extra headers
  // are added to those that the answer already has.
  const failureOf = (body: object, status = 200, headers = {}) => {
    const answer = json(body, status)
    backend.faults.plan(CHANGES, { answer: { ...answer, headers: { ...answer.headers, ...headers } } })
    return expect(api.fetchChanges({ accountId, historyId: '1' })).rejects
  }
  // Asks for a wait of 60 seconds in the body, which becomes a retryAfterMs of 60,000.
  const storm = { status: 1, message: 'Later', resync_storm: true, retry_after_seconds: 60 }
  await failureOf(storm, 410).toMatchObject({ message: 'Later', resyncStorm: true, retryAfterMs: 60_000 })
  await failureOf({}, 404).toMatchObject({ message: 'History ID expired', resyncStorm: false })
  // This answer does not come from the backend.
  await failureOf([], 404).toMatchObject({ code: 'http_404' })
  // The HTTP status is 200 and the expiry stands only in the body. Without a numeric status there,
  // the error gets -1.
  await failureOf({ error: 'history_expired' }).toMatchObject({ code: 'history_expired', status: -1 })
  const inBody = { code: 'history_expired', status: 1, httpStatus: undefined }
  const brake = { resyncStorm: true, retryAfterMs: 60_000 }
  await failureOf({ ...storm, error: 'history_expired' }).toMatchObject({ ...inBody, ...brake })
  // The header asks for 7 seconds and the body for 60. The header wins, whether the expiry is told
  // by the HTTP status or by the body.
  const header = { 'retry-after': '7' }
  await failureOf(storm, 410, header).toMatchObject({ retryAfterMs: 7000 })
  await failureOf({ ...storm, error: 'history_expired' }, 200, header).toMatchObject({ retryAfterMs: 7000 })
  // Last, because it blocks the account.
  await failureOf({ error_code: 'account_not_found' }, 404).toMatchObject({ code: 'account_removed' })
})

test('an IMAP cursor that does not advance ends the cycle, and usage events count the attempts', async () => {
  const { api, mail, backend } = await openMailApi()
  const { accountId } = mail.of('imap')
  // Keeps usage events from being sent and records them for the check at the end.
  const track = vi.spyOn(trackingService, 'track').mockReturnValue(undefined)
  api.setImapProfileResolver(() => 'icloud')
  const poll = (folderId: string) => api.fetchChanges({ accountId, historyId: 'same', folderId })
  // These answers claim that more is to come but hold no sync token, so the cursor stays 'same'
  // and the poll has to fail. Going on would ask for the same page without end.
  for (const folderId of ['Archive', 'Archive', 'Sent']) {
    backend.faults.plan(LIST, { answer: json({ status: 0, has_more: true }) })
    await expect(poll(folderId)).rejects.toMatchObject({ code: 'invalid_response' })
  }
  // The null and the empty object are no messages and are skipped without failing the page.
  backend.faults.plan(LIST, { answer: json({ emails: [{ id: 'a' }, null, {}], sync_token: 'next' }) })
  expect(await poll('Archive')).toMatchObject({ added: [{ id: 'a' }], newHistoryId: 'next', pageToken: null })
  // The calls are read before the spy is restored, and it is restored before the check, so that a
  // failed check does not leave tracking replaced.
  const outcomes = track.mock.calls.map(([, properties]) => [properties?.attempt, properties?.status])
  track.mockRestore()
  // Failures are counted for each folder. Archive fails twice, so its later success is attempt 3,
  // while the failure of Sent in between is attempt 1.
  expect(outcomes).toEqual([
    [1, 'server_error'],
    [2, 'server_error'],
    [1, 'server_error'],
    [3, 'ok'],
  ])
})

test('an answer without a list means no changes only if it has a cursor', async () => {
  const { api, mail, backend } = await openMailApi({ messagesPerMailbox: 1 })
  const fetchWith = (body: object) => {
    backend.faults.plan(CHANGES, { answer: json(body) })
    return api.fetchChanges({ accountId: mail.of('gmail').accountId, historyId: '1' })
  }
  // The first body has neither list nor cursor. The second has a cursor, but its changes are an
  // object, and a wrong type is refused even then.
  for (const body of [{ status: 0 }, { status: 0, changes: {}, history_id: '2' }])
    await expect(fetchWith(body)).rejects.toThrow('holds no list')
  expect(await fetchWith({ status: 0, history_id: '2' })).toMatchObject({ added: [], newHistoryId: '2' })
  // Numeric cursors become text. A page token of 0 means that there is no further page, so it must
  // not become '0'.
  expect(await fetchWith({ status: 0, history_id: 2, page_token: 7 })).toMatchObject({ pageToken: '7' })
  expect(await fetchWith({ status: 0, history_id: 2, page_token: 0 })).toMatchObject({ pageToken: null })
})
