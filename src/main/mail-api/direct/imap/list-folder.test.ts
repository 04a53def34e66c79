/*
 * Lists folders through a session and checks which messages appear, in what order and with which
 * cursors. Tests with a real server deliver mail one by one and change it through a second client,
 * `other`. Tests with a scripted server reproduce answers that a real one rarely gives, and count
 * the commands sent. Most results are compared as subjects joined by spaces, newest first for
 * pages and oldest first for new mail in a sync; in a scripted inbox the subject is the UID.
 */
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import {
  openImap,
  openScriptedImap,
  openSession,
  plainMessage,
} from '#tests/support/mail-servers/open-imap.ts'
import { scriptInbox } from '#tests/support/mailbox/scripted-inbox.ts'
import type { NativeListPage, NativeListParams } from '../native-imap.ts'
import { PROVIDER_QUIRKS } from '../provider-quirks.ts'

const MIB = 1024 * 1024
const EXPIRED = { code: 'history_expired' }

const subjectsOf = ({ emails }: NativeListPage) => emails.map(({ subject }) => subject).join(' ')

/**
 * A line has 998 characters, the most that mail allows, and its line break makes 1000 bytes. The
 * count is rounded up: 2 MiB, or 2,097,152 bytes, become 2098 lines.
 */
const filler = (bytes: number) => `${'x'.repeat(998)}\r\n`.repeat(Math.ceil(bytes / 1000))

const openWithMail = async (...subjects: string[]) => {
  const mailbox = await openImap()
  const ids: string[] = []
  // Delivery one after another makes the UIDs follow the order of the subjects, so `ids[0]` has
  // UID 1. The tests below rely on that when they name UIDs.
  for (const subject of subjects) ids.push(await mailbox.deliver(plainMessage(subject)))
  await mailbox.other.mailboxOpen('INBOX')
  return { ...mailbox, ids }
}

test('pages go from the newest to the oldest, even while mail arrives, and leave mail unread', async () => {
  const { imap, deliver } = await openWithMail('a', 'b', 'c', 'd')
  const first = await imap.list({ limit: 2 })
  expect([subjectsOf(first), first.total, first.hasMore]).toEqual(['d c', 4, true])
  expect(first.emails[0]?.textBody).toBe('Hello\n')
  // The new message must not shift the second page. Counting from the top would return "c b",
  // while the token continues below the last message shown.
  await deliver(plainMessage('e'))
  const second = await imap.list({ limit: 2, pageToken: first.pageToken ?? '', includeBody: false })
  expect([subjectsOf(second), second.hasMore, second.pageToken]).toEqual(['b a', false, null])
  expect(second.emails[0]).not.toHaveProperty('textBody')
  // A limit of 0 still returns one message.
  expect(subjectsOf(await imap.list({ limit: 0 }))).toBe('e')
  // The earlier lists fetched bodies, and all five messages are nevertheless still unread.
  expect(subjectsOf(await imap.list({ filters: { unread: true } }))).toBe('e d c b a')
  expect(await imap.list({ folderId: 'Sent' })).toMatchObject({ emails: [], total: 0, hasMore: false })
})

test('a sync cursor returns what another client has added, flagged and deleted, each once', async () => {
  const { imap, other, deliver, ids } = await openWithMail('a', 'b', 'c')
  const { syncToken, uidvalidity } = await imap.list({})
  expect(await imap.list({ syncToken })).toMatchObject({ emails: [], deleted: [], syncToken })
  await other.messageFlagsAdd('1', ['\\Flagged'], { uid: true })
  await other.messageDelete('2', { uid: true })
  for (const subject of ['d', 'e', 'f']) await deliver(plainMessage(subject))

  // The limit applies to new mail: d and e fill it, and the changed message a comes in addition. f
  // is left for the next call, which continues with the new sync token and not with a page token.
  const first = await imap.list({ syncToken, limit: 2 })
  expect(subjectsOf(first)).toBe('d e a')
  expect(first).toMatchObject({ deleted: [ids[1]], hasMore: true, pageToken: null })
  expect(first.emails[2]?.isStarred).toBe(true)
  const second = await imap.list({ syncToken: first.syncToken, limit: 2 })
  // The deletion was reported with the first part and is not repeated.
  expect([subjectsOf(second), second.deleted, second.hasMore]).toEqual(['f', [], false])
  // The mail d has UID 4, and only higher UIDs are returned.
  expect(subjectsOf(await imap.since(4, uidvalidity))).toBe('e f')
  await expect(imap.since(4, uidvalidity + 1)).rejects.toMatchObject(EXPIRED)
})

test('mail that another program has marked as deleted counts as deleted, although it is still in its folder', async () => {
  const { imap, other, deliver, ids } = await openWithMail('a', 'b')
  // This message is the newest in the folder but takes no place on the page, and it does not make
  // `hasMore` true.
  await deliver(plainMessage('old'), { flags: ['\\Deleted'] })
  const first = await imap.list({ limit: 2 })
  expect([subjectsOf(first), first.hasMore]).toEqual(['b a', false])

  await other.messageFlagsAdd('1', ['\\Deleted'], { uid: true })
  expect(await imap.list({ syncToken: first.syncToken })).toMatchObject({ emails: [], deleted: [ids[0]] })
  expect(await imap.absentFrom('INBOX', ids)).toEqual([ids[0]])
  await expect(imap.read(ids[0] ?? '')).rejects.toMatchObject({ code: 'not_found' })
})

test('unread mail that is marked as deleted does not count, even if a server reports no UIDNEXT at opening', async () => {
  const { imap, server } = await openScriptedImap()
  const inbox = scriptInbox(server, [1, 2])
  let hidden: readonly number[] = []
  let uidNext = 4
  server.answer(/^EXAMINE/, () => [`* ${inbox.uids.length} EXISTS`, '* OK [UIDVALIDITY 1] Fine', 'OK Done'])
  // The space before DELETED matters: without it the pattern would also catch the UNDELETED
  // searches that a listing sends.
  server.answer(/^UID SEARCH.* DELETED/, () => [['* SEARCH', ...hidden].join(' '), 'OK Done'])
  // UNSEEN still includes the message marked as deleted, as the server counts it. The session has
  // to subtract it by itself: 2 - 1 = 1.
  server.answer(/^STATUS/, () => [
    `* STATUS INBOX (MESSAGES ${inbox.uids.length} UNSEEN 2 UIDNEXT ${uidNext} UIDVALIDITY 1)`,
    'OK Done',
  ])
  const countUnread = async () => (await imap.folders())[0]?.status?.unseen
  const { syncToken } = await imap.list({})
  expect(await countUnread()).toBe(2)
  hidden = [2]
  server.answer(/^UID FETCH/, [
    '* 1 FETCH (UID 1 FLAGS ())',
    '* 2 FETCH (UID 2 FLAGS (\\Deleted))',
    'OK Done',
  ])
  expect((await imap.list({ syncToken })).deleted).toHaveLength(1)
  expect(await countUnread()).toBe(1)

  // Another program expunges it, and one more message arrives.
  inbox.uids = [1, 4]
  uidNext = 5
  // A change in another folder makes the session read the folders and their counts again, while
  // INBOX stays as it is. UNSEEN 2 now means the messages 1 and 4, so nothing may be subtracted
  // any more.
  await imap.markFolderRead('Other')
  expect(await countUnread()).toBe(2)
})

test('cursors and ids of a folder that was created again are invalid, although its UIDs exist again', async () => {
  const { imap, other, deliver } = await openImap()
  const folderId = await imap.createFolder('Work')
  const fill = () =>
    Promise.all(['a', 'b'].map(subject => deliver(plainMessage(subject), { folder: folderId })))
  const [oldId = ''] = await fill()
  // With two messages and a limit of 1, one call yields both a sync token and a page token.
  const { syncToken, pageToken } = await imap.list({ folderId, limit: 1 })
  // The session opens INBOX here, so that Work is not its open folder while the other client
  // deletes it.
  await imap.list({})
  await other.mailboxDelete(folderId)
  await other.mailboxCreate(folderId)
  // The new messages get the same UIDs as the old ones. Only the folder's UIDVALIDITY tells the
  // two generations apart.
  await fill()
  await expect(imap.list({ folderId, syncToken })).rejects.toMatchObject(EXPIRED)
  await expect(imap.list({ folderId, pageToken: pageToken ?? '' })).rejects.toMatchObject(EXPIRED)
  await expect(imap.read(oldId)).rejects.toMatchObject(EXPIRED)
  await expect(imap.mutate([oldId], 'delete')).rejects.toMatchObject(EXPIRED)
  // An old id is no error for this question: it cannot belong to the present folder, so it is
  // absent.
  expect(await imap.absentFrom(folderId, [oldId])).toEqual([oldId])
})

test('only messages that are not in the folder are absent, and none if the server cannot tell', async () => {
  const { imap, other, deliver, ids } = await openWithMail('a', 'b', 'c')
  const sent = await deliver(plainMessage('Sent'), { folder: 'Sent' })
  await other.messageDelete('2', { uid: true })
  // The id from another folder comes first, since it is sorted out before the server is asked
  // about the rest.
  expect(await imap.absentFrom('INBOX', [...ids, sent])).toEqual([sent, ids[1]])

  const scripted = await openScriptedImap()
  scripted.server.answer(/^UID FETCH/, ['NO Try later'])
  await expect(scripted.imap.absentFrom('INBOX', [scripted.ref(1)])).rejects.toThrow()
  // Without UIDVALIDITY the ids cannot be compared with the folder, and guessing could report
  // existing mail as gone.
  scripted.server.answer(/^EXAMINE/, ['* 0 EXISTS', 'OK Done'])
  await expect(scripted.imap.absentFrom('INBOX', [scripted.ref(1)])).rejects.toThrow('omitted UIDVALIDITY')
})

// Every account has an INBOX, so a list without it is incomplete and proves nothing about Work.
test.each([
  [['INBOX', 'Other'], true],
  [['INBOX', 'Work'], false],
  [['Other'], false],
])(
  'mail of a folder that cannot be opened is absent only if a complete list lacks the folder: %j',
  async (folders, isGone) => {
    const { imap, server, ref } = await openScriptedImap()
    server.answer(/^LIST "" "?\*/, [...folders.map(name => `* LIST () "/" ${name}`), 'OK Done'])
    // Asking for Work alone finds nothing in all three cases, so this answer cannot be what
    // decides.
    server.answer(/^LIST .*Work/, ['OK Done'])
    server.answer(/^EXAMINE .*Work/, ['NO No such mailbox'])
    const asked = imap.absentFrom('Work', [ref(1, 'Work')])
    if (isGone) expect(await asked).toEqual([ref(1, 'Work')])
    else await expect(asked).rejects.toThrow()
  },
)

test('filters and dates choose the messages: days by the server, times exactly', async () => {
  const { imap, deliver } = await openImap()
  await deliver(plainMessage('a'), { arrivedAt: new Date('2024-03-01T12:00Z'), flags: ['\\Seen'] })
  await deliver(plainMessage('b'), { arrivedAt: new Date('2024-03-03T11:00Z'), flags: ['\\Flagged'] })
  await deliver(plainMessage('c'), { arrivedAt: new Date('2024-03-03T12:00Z') })
  // A plain date stands for a whole day, so a `beforeDate` of 3 March excludes b and c. A time is
  // exact: 21:00 at +09:00 is 12:00 UTC, which excludes c but not b, although both arrived on that
  // day. `afterDate` includes its own moment, and a date that does not exist, like 30 February, is
  // ignored.
  const cases: [NativeListParams, string][] = [
    [{ filters: { unread: true } }, 'c b'],
    [{ filters: { flagged: true } }, 'b'],
    [{ afterDate: '2024-03-03' }, 'c b'],
    [{ beforeDate: '2024-03-03' }, 'a'],
    [{ afterDate: '2024-03-03T12:00:00Z' }, 'c'],
    [{ beforeDate: '2024-03-03T21:00:00+09:00', limit: 1 }, 'b'],
    [{ afterDate: '1970-01-01T00:00:00Z', beforeDate: '2999-01-01' }, 'c b a'],
    [{ afterDate: 'soon', beforeDate: '2024-02-30' }, 'c b a'],
  ]
  for (const [params, subjects] of cases)
    expect(subjectsOf(await imap.list(params)), JSON.stringify(params)).toBe(subjects)
})

test('a search uses what the provider supports, and its text stays text', async () => {
  const { imap, credentials, deliver } = await openImap()
  await deliver(plainMessage('Grüße'))
  await deliver(plainMessage('Body', 'Grüße, and say "hi" \\ now'))
  const search = async (query: string, session = imap) => subjectsOf(await session.list({ query }))
  expect(await search('grüße')).toBe('Body Grüße')
  // With these scopes only the message with the word in its subject is found, not the one with it
  // in its body.
  for (const search_scope of ['headers', 'none'] as const)
    expect(await search('grüße', openSession({ ...credentials, search_scope }))).toBe('Grüße')
  // The line break in the query matches the space in the body.
  expect(await search('say\r\n"hi" \\')).toBe('Body')
  // These texts could end a command, announce a literal or put a NUL in a line. They must be
  // searched for as they are, which finds nothing.
  for (const query of ['x" ALL\r\nZ1 CREATE Smuggled', 'ü\r\nZ1 CREATE Smuggled', '{9}', 'x\0y'])
    expect(await search(query)).toBe('')
  expect((await imap.folders()).map(({ path }) => path)).not.toContain('Smuggled')
})

test('a refused search text is matched here, and any other refusal does not look like an empty folder', async () => {
  const { imap, server } = await openScriptedImap()
  scriptInbox(server, [11, 12, 21])
  for (const refusal of ['NO Not here', 'NO [SERVERBUG] Internal error']) {
    server.answer(/^UID SEARCH.* TEXT/, [refusal])
    // The server refuses the text, so the session compares it with the messages itself: 21 and 12
    // contain a 2, and 11 does not.
    expect(subjectsOf(await imap.list({ query: '2' }))).toBe('21 12')
  }
  // Now every search is refused, also the one without a text. An empty page would wrongly say that
  // the folder has no mail.
  server.answer(/^UID SEARCH/, ['NO Not now'])
  await expect(imap.list({})).rejects.toMatchObject({ code: 'provider_rejected' })
})

test("Yahoo's spam folder is searched in the bodies, page by page and within the budget", async () => {
  const { imap, deliver } = await openImap()
  // The test server runs on localhost, which borrows Yahoo's entry here. The table is shared, so
  // the entry is removed afterwards.
  PROVIDER_QUIRKS.set('localhost', { ...PROVIDER_QUIRKS.get('imap.mail.yahoo.com') })
  afterUse(() => PROVIDER_QUIRKS.delete('localhost'))
  const folder = await imap.createFolder('Bulk')
  // a and b are 11 MiB each: together they exceed the 16 MiB that the error below names, but each
  // alone does not. The hit in a stands at its start, behind the whole of b.
  const bodies = { a: `prize\r\n${filler(11 * MIB)}`, b: filler(11 * MIB), c: 'PRIZE', d: 'No', e: 'prize' }
  for (const [subject, body] of Object.entries(bodies)) await deliver(plainMessage(subject, body), { folder })
  const search = { folderId: folder, query: 'prize', limit: 1, includeBody: false }
  const pages = [await imap.list(search)]
  for (let pageToken = pages[0]?.pageToken; pageToken; pageToken = pages.at(-1)?.pageToken)
    pages.push(await imap.list({ ...search, pageToken }))
  // The messages d and b do not match, and they produce no empty pages in between.
  expect(pages.map(subjectsOf)).toEqual(['e', 'c', 'a'])
  expect(pages[0]?.emails[0]).not.toHaveProperty('textBody')
  // The filler has 16,778 lines, or 16,778,000 bytes, just above 16 MiB (16,777,216). As the
  // newest message it is met first, and the search fails openly where skipping it could hide a
  // match.
  await deliver(plainMessage('f', filler(16 * MIB)), { folder })
  await expect(imap.list(search)).rejects.toThrow('larger than 16 MiB')
})

test('a large message and crafted ones do not keep others out of the page', async () => {
  const { imap, deliver } = await openImap()
  // Each level opens a multipart section that is never closed, and the next level begins inside
  // it.
  const level = (n: number) => `Content-Type: multipart/mixed; boundary=b${n}x\r\n\r\n--b${n}x\r\n`
  const nested = (depth: number) => Array.from({ length: depth }, (_, n) => level(n)).join('')
  await deliver(plainMessage('plain'))
  await deliver(`Subject: nested\r\n${nested(10_000)}\r\nDeep`)
  await deliver(`Subject: endless\r\n${nested(1)}\r\nNo end`)
  await deliver(plainMessage('large', filler(2 * MIB)))
  const page = await imap.list({})
  expect(subjectsOf(page)).toBe('large endless nested plain')
  // The large message and the one nested 10,000 levels deep are listed without a text. A missing
  // end boundary alone does not cost a message its text.
  expect(page.emails.map(({ textBody }) => textBody?.trim())).toEqual([
    undefined,
    'No end',
    undefined,
    'Hello',
  ])
  expect(subjectsOf(await imap.list({ includeBody: false }))).toBe('large endless nested plain')
})

test('a literal of 2 GB only affects its message, and the next list needs no extra connection', async () => {
  const { imap, server, sent } = await openScriptedImap()
  const inbox = scriptInbox(server, [1, 2, 3])
  // The server announces 2,000,000,000 bytes and sends one line. The pattern covers message 2 both
  // in a set that ends at 3 and when it is asked for alone, so splitting the set does not rescue
  // it.
  server.answer(/^UID FETCH (2|.*:3) .*HEADER/, [
    '* 2 FETCH (UID 2 BODY[HEADER] {2000000000}',
    'Subject: Endless',
  ])
  expect(subjectsOf(await imap.list({}))).toBe('3 1')
  const loginCount = sent(/^LOGIN/).length
  inbox.uids = [1, 2, 3, 4]
  expect(subjectsOf(await imap.list({}))).toBe('4 3 1')
  // Asking for message 2 again would break another connection and show up as a further LOGIN.
  expect(sent(/^LOGIN/)).toHaveLength(loginCount)
})

test('a folder with too many UIDs for one line is searched in ranges, and no further than needed', async () => {
  const { imap, server, sent } = await openScriptedImap()
  // The UIDs have ten digits and lie 3 apart, so no two of them can be joined into a range and
  // every set is as long as possible.
  const uidAt = (position: number) => 4_000_000_000 + 3 * position
  scriptInbox(
    server,
    Array.from({ length: 100_002 }, (_, n) => uidAt(n + 1)),
  )
  expect(subjectsOf(await imap.list({ limit: 1 }))).toBe(`${uidAt(100_002)}`)
  // The newest UID is 4,000,300,006, and the search starts 999 below it, at 4,000,299,007. For a
  // page of one message, that is enough.
  expect(sent(/^UID SEARCH/)).toEqual([`UID SEARCH UNDELETED UID ${uidAt(100_002) - 999}:*`])
  const acrossBorder = await imap.since(uidAt(49_999), 1)
  // The positions 50,000 to 50,049 are returned, the oldest 50 of the 50,003 messages that are
  // newer.
  expect(acrossBorder.emails.map(({ subject }) => Number(subject))).toEqual(
    Array.from({ length: 50 }, (_, n) => uidAt(50_000 + n)),
  )
  // One search belongs to the page above, so `since` needed two.
  expect(sent(/^UID SEARCH/)).toHaveLength(3)

  await imap.markFolderRead('INBOX')
  const stores = sent(/^UID STORE/)
  // Counting the distinct ten-digit numbers shows that splitting the command left out no message.
  expect(new Set(stores.join().match(/\d{10}/g)).size).toBe(100_002)
  expect(Math.max(...stores.map(line => line.length))).toBeLessThan(8000)
})

test('a page of a large folder continues below the newest UIDs if few of those have a message', async () => {
  const { imap, server, sent } = await openScriptedImap()
  const uids = Array.from({ length: 1200 }, (_, n) => 100 * (n + 1))
  scriptInbox(server, uids)
  const page = await imap.list({ limit: 20, includeBody: false })
  expect(subjectsOf(page)).toBe(uids.slice(-20).reverse().join(' '))
  // Above 119,000 there are ten messages, 119,100 to 120,000, but the page needs 20. A second
  // search therefore covers everything below.
  expect(sent(/^UID SEARCH/)).toEqual([
    'UID SEARCH UNDELETED UID 119001:*',
    'UID SEARCH UNDELETED UID 1:119000',
  ])
})

// After 1 and 3 disappear, the first message left is UID 2. In a bounded window, UID 1 lies below
// it and may merely have left the window, while 3 lies above it and must have been deleted.
test.each([
  ['full', [1, 3]],
  ['bounded', [3]],
] as const)('mail below the first message of a %s window: deleted are %j', async (sync_window, deleted) => {
  const { imap, server, ref } = await openScriptedImap({ sync_window })
  const inbox = scriptInbox(server, [1, 2, 3, 4])
  const { syncToken } = await imap.list({})
  inbox.uids = [2, 4]
  expect((await imap.list({ syncToken })).deleted).toEqual(deleted.map(uid => ref(uid)))
  const all = [ref(1), ref(2), ref(3)]
  expect(await imap.absentFrom('INBOX', all)).toEqual(deleted.map(uid => ref(uid)))
  // A move cannot reach mail that the provider hides.
  expect(await imap.absentFrom('INBOX', all, { countsHidden: true })).toEqual([ref(1), ref(3)])
})

test('messages that a provider leaves out of sets are asked for alone, and never count as deleted', async () => {
  PROVIDER_QUIRKS.set('shy', { hidesNewUidsInSets: true })
  const { imap, server, ref } = await openScriptedImap({ profile: 'shy' })
  // Message 3 is missing from answers to a set and appears only when it is asked for by itself.
  scriptInbox(server, [1, 2, 3]).hiddenInSets.add(3)
  expect(subjectsOf(await imap.list({}))).toBe('3 2 1')
  // UID 4 does not exist, so asking for it alone finds nothing either. That separates it from the
  // hidden 3.
  expect(await imap.absentFrom('INBOX', [ref(2), ref(3), ref(4)])).toEqual([ref(4)])
})

test('rows of one message are joined, and rows of others are left out', async () => {
  const { imap, server, ref } = await openScriptedImap()
  scriptInbox(server, [1])
  // The header and the flags of message 1 arrive in two rows, with an unrequested row of message 2
  // between them.
  server.answer(/^UID FETCH/, [
    '* 1 FETCH (UID 1 BODY[HEADER] {12}\r\nSubject: a\r\n)',
    '* 2 FETCH (UID 2 FLAGS ())',
    '* 1 FETCH (UID 1 FLAGS (\\Seen))',
    'OK Done',
  ])
  expect((await imap.list({})).emails).toMatchObject([{ subject: 'a', unread: false }])
  // No row names UID 3, and the row of UID 2 must not be taken for it.
  await expect(imap.mutate([ref(1), ref(3)], 'star')).rejects.toMatchObject({ code: 'not_found' })
})

test('mail that another program moves during a listing does not appear empty', async () => {
  const { imap, server, ref } = await openScriptedImap()
  scriptInbox(server, [1, 2])
  // An envelope has ten fields, and here all of them are NIL.
  const nothing = `ENVELOPE (${Array(10).fill('NIL').join(' ')}) BODY[HEADER] NIL`
  // The row of the moved message is well formed but empty: size 0, no header and a date at the
  // start of 1970. Taken literally, it would be listed as mail without a subject.
  server.answer(/^UID FETCH/, [
    `* 1 FETCH (UID 1 FLAGS () INTERNALDATE "01-Jan-1970 00:00:00 +0000" RFC822.SIZE 0 ${nothing})`,
    '* 2 FETCH (UID 2 BODY[HEADER] {12}\r\nSubject: b\r\n)',
    'OK Done',
  ])
  expect(subjectsOf(await imap.list({}))).toBe('b')
  await expect(imap.read(ref(1))).rejects.toMatchObject({ code: 'not_found' })
})

test('the bodies of small messages are fetched together, since each command takes time over a slow line', async () => {
  const { imap, server, sent } = await openScriptedImap()
  scriptInbox(server, [1, 2, 3])
  const rowOf = (uid: number, size: number) => {
    // Each literal has 19 bytes: 10 for the subject line, 4 for the two line breaks and 5 for the
    // text.
    const literals = ['[HEADER]', '[]'].map(part => `BODY${part} {19}\r\nSubject: ${uid}\r\n\r\nText${uid}`)
    return `* ${uid} FETCH (UID ${uid} RFC822.SIZE ${size} ${literals.join(' ')})`
  }
  server.answer(/^UID FETCH/, [rowOf(1, MIB), rowOf(2, 20), rowOf(3, 20), 'OK Done'])
  const { emails } = await imap.list({})
  expect(emails.map(({ textBody }) => textBody?.trim())).toEqual(['Text3', 'Text2', 'Text1'])
  // The two small messages share one command, and the message of 1 MiB is fetched alone after
  // them.
  expect(sent(/^UID FETCH .*\[\]/).map(line => line.split(' ')[2])).toEqual(['2:3', '1'])
})

test('mail that the server mentions after the search is left for the next sync', async () => {
  const { imap, server } = await openScriptedImap()
  const inbox = scriptInbox(server, [1])
  // Message 2 is first mentioned during the fetch, after the search that chose the page. If the
  // sync token already covered it, the next sync would skip it and it would never be listed.
  server.answer(/^UID FETCH 1 /, ['* 1 FETCH (UID 1)', '* 2 EXISTS', '* 2 FETCH (UID 2 FLAGS ())', 'OK Done'])
  const { syncToken } = await imap.list({ includeBody: false })
  inbox.uids = [1, 2]
  expect(subjectsOf(await imap.list({ syncToken, includeBody: false }))).toBe('2')
})

test('over a slow line, the first list of a folder does not wait for all its bodies', async () => {
  const { imap, server, ref } = await openScriptedImap()
  const text = 'x'.repeat(200_000)
  let waitedMs = 0
  // The clock stands still except where the scripted server moves it, so the result does not
  // depend on the speed of the machine.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => waitedMs)
  afterUse(() => clock.mockRestore())
  const header = 'Subject: News\r\n\r\n'
  scriptInbox(server, [1, 2, 3])
  server.answer(/^UID FETCH/, ({ text: command }) => {
    const uids = command.includes('[HEADER]') ? [1, 2, 3] : [Number(command.split(' ')[2])]
    // Each body costs two seconds, while the common fetch of the headers costs none.
    if (uids.length === 1) waitedMs += 2000
    const items = uids.length === 1 ? `BODY[] {${header.length + text.length}}\r\n${header}${text}` : ''
    const known = `RFC822.SIZE ${text.length} BODY[HEADER] {${header.length}}\r\n${header}`
    return [...uids.map(uid => `* ${uid} FETCH (UID ${uid} FLAGS () ${items || known})`), 'OK Done']
  })
  const { emails } = await imap.list({})
  // After the bodies of 3 and 2, four seconds have passed and no further body is fetched. Message
  // 1 is still listed, without its text.
  expect(emails.map(({ id, textBody }) => [id, textBody?.length])).toEqual([
    [ref(3), text.length],
    [ref(2), text.length],
    [ref(1), undefined],
  ])
})
