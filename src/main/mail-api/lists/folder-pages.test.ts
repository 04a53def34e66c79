/*
 * Lists folders through the whole mail API against a local backend and compares the result with
 * the backend's own mailboxes. Some tests let the backend answer from those mailboxes, to check
 * paging, fields and filters for different providers. Others plan a raw answer to check how
 * unusual bodies are read. What was sent is checked on the recorded requests, because a wrong
 * filter or folder id may not show in the returned page.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import type { ParsedEmail } from '../wire/message.ts'

const LIST = 'POST /api/vu-zodar/mailbox/emails/sync'
const PROVIDERS = ['gmail', 'outlook', 'imap'] as const

test('a folder of more than 1,000 messages is read page by page, each message once, while new mail arrives', async () => {
  const { api, mail } = await openMailApi({ messagesPerMailbox: 2_500 })
  for (const provider of PROVIDERS) {
    const mailbox = mail.of(provider)
    const folderId = mailbox.folderId('inbox')
    // Taken before the first page. The filter makes a new array, so mail delivered during the loop
    // is not expected in the result.
    const expected = mailbox.messages.filter(message => message.folderIds.includes(folderId))
    // Guards the test itself: with 100 messages per page, the loop has to follow more than ten
    // pages.
    expect(expected.length).toBeGreaterThan(1000)
    const emails: ParsedEmail[] = []
    let pageToken: string | undefined
    do {
      const page = await api.listEmails({
        accountId: mailbox.accountId,
        folderId,
        limit: 100,
        includeBody: false,
        pageToken,
      })
      expect(page.hasMore).toBe(page.pageToken !== null)
      emails.push(...page.emails)
      pageToken = page.pageToken ?? undefined
      // New mail moves the older messages down. If pages were counted from the top, the second
      // page would begin with the last message of the first and the comparison below would find it
      // twice.
      mailbox.deliver()
    } while (pageToken)
    // Compares the order too, so a gap, a repeat or a swap between pages fails.
    expect(emails.map(({ id }) => id)).toEqual(expected.map(({ id }) => id))
  }
})

const expectSameMessage = (email: ParsedEmail | undefined, mailbox: Mailbox) => {
  const message = mailbox.find(email?.id)
  expect(email).toMatchObject({
    accountId: mailbox.accountId,
    threadId: message?.threadId,
    subject: message?.subject,
    date: new Date(message?.date ?? 0).toISOString(),
    unread: message?.unread,
    isStarred: message?.starred,
    messageId: message?.messageId,
  })
}

test('messages of every provider have the same fields, and name their conversation', async () => {
  const { api, mail } = await openMailApi()
  for (const provider of PROVIDERS) {
    const mailbox = mail.of(provider)
    const first = mailbox.deliver({ starred: true })
    // Joins the conversation of the first message but is already read, which gives two messages
    // with one unread.
    const answer = mailbox.deliver({ previous: first, unread: false })
    const { emails, threads } = await api.listEmails({
      accountId: mailbox.accountId,
      folderId: 'inbox',
      limit: 2,
    })
    // Both sides are sorted because the order of the two new messages does not matter here.
    expect(emails.map(({ id }) => id).sort()).toEqual([first.id, answer.id].sort())
    for (const email of emails) expectSameMessage(email, mailbox)
    expect(threads?.[first.threadId]).toMatchObject({ messageCount: 2, unreadCount: 1, hasDraft: false })
  }
})

test('only the given filters are sent, and Gmail gets a day that contains the whole window', async () => {
  const { api, mail, backend } = await openMailApi()
  const gmail = mail.of('gmail')
  const { accountId } = gmail
  const noon = new Date()
  // Noon keeps the message from one hour earlier on the same UTC day, whatever time the test runs.
  noon.setUTCHours(12, 0, 0, 0)
  const morning = gmail.deliver({ date: noon.getTime() - 3_600_000 })
  const sent = () => backend.requests.to(LIST).at(-1)?.json()

  await api.listEmails({ accountId, filters: { unread: false, flagged: false } })
  // The comparison is exact: filters that are false are left out altogether, and the limit of 50
  // and the bodies are defaults.
  expect(sent()).toEqual({ account_id: accountId, limit: 50, include_body: true })
  const beforeDate = noon.toISOString()
  const page = await api.listEmails({ accountId, folderId: 'INBOX', beforeDate, filters: { unread: true } })
  // The bound for Gmail is moved from noon to a midnight. The midnight that began the day would
  // shut out the message of 11:00, which the next check expects on the page.
  expect(sent()).toMatchObject({
    filters: { unread: true },
    before_date: expect.stringContaining('T00:00:00.000Z'),
  })
  expect(page.emails.map(({ id }) => id)).toContain(morning.id)
  await api.listEmails({ accountId: mail.of('outlook').accountId, beforeDate })
  // Other than for Gmail, the exact time is passed on for Outlook.
  expect(sent()).toMatchObject({ before_date: beforeDate })
})

test('a folder is requested by the id of its provider, or nothing is sent', async () => {
  const { api, mail, backend } = await openMailApi()
  const outlook = mail.of('outlook')
  const { accountId } = outlook
  const inbox = outlook.folderId('inbox')
  // Null means that the folder is not known. The listing must then fail before anything is sent,
  // so the number of requests stays at one.
  api.setFolderIdResolver((_, folderId) => (folderId === 'inbox' ? inbox : null))
  await api.listEmails({ accountId, folderId: 'inbox' })
  expect(backend.requests.to(LIST).at(-1)?.json()).toMatchObject({ folder_id: inbox })
  await expect(api.listEmails({ accountId, folderId: 'unheard-of' })).rejects.toThrow(
    `listEmails: unresolved folder_id unheard-of for ${accountId} — folder snapshot not ready`,
  )
  expect(backend.requests.to(LIST)).toHaveLength(1)
})

test('an answer without a list is an empty folder only if it counts no messages, and an id may be a number', async () => {
  const { api, mail, backend } = await openMailApi({ messagesPerMailbox: 1 })
  const listWith = (body: object) => {
    backend.faults.plan(LIST, { answer: json(body) })
    return api.listEmails({ accountId: mail.of('gmail').accountId })
  }
  // An empty body, a count of three without messages, and a list of the wrong type. Reading any of
  // these as an empty folder would hide a broken answer.
  for (const body of [{}, { status: 0, total: 3 }, { status: 0, emails: 'none' }])
    await expect(listWith(body)).rejects.toThrow('holds no list')
  expect(await listWith({ status: 0, total_count: 0 })).toMatchObject({ emails: [] })
  // Cursors that arrive as numbers become text, so they can be sent back like any other.
  const places = { sync_token: 1798613692460, page_token: 2 }
  expect(await listWith({ status: 0, emails: [], ...places })).toMatchObject({
    syncToken: '1798613692460',
    pageToken: '2',
  })
})

test('a list without bodies does not remove the known files of IMAP mail', async () => {
  const { api, mail, backend } = await openMailApi({ messagesPerMailbox: 0 })
  const emails = [true, false].map((hasFiles, index) => ({ id: `${index}`, has_attachments: hasFiles }))
  const listFiles = async (includeBody: boolean) => {
    backend.faults.plan(LIST, { answer: json({ status: 0, emails }) })
    const page = await api.listEmails({ accountId: mail.of('imap').accountId, includeBody })
    return page.emails.map(({ hasAttachments }) => hasAttachments)
  }
  // Without bodies, false becomes undefined, which means unknown, so it cannot overwrite files
  // that are already known. True is kept in both cases.
  expect(await listFiles(false)).toEqual([true, undefined])
  expect(await listFiles(true)).toEqual([true, false])
})

test('aborting the caller ends the listing', async () => {
  const { api, mail, backend } = await openMailApi({ messagesPerMailbox: 0 })
  const caller = new AbortController()
  // This promise never settles, so only the abort can end the listing.
  backend.faults.plan(LIST, { heldUntil: new Promise(() => undefined) })
  const listing = api.listEmails({ accountId: mail.of('gmail').accountId, signal: caller.signal })
  // Waits until the request has arrived, so that the abort meets a running request and not one
  // that has yet to be sent.
  await backend.requests.waitFor(LIST)
  caller.abort()
  await expect(listing).rejects.toMatchObject({ name: 'AbortError' })
})
