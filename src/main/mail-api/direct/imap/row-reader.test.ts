/*
 * These tests list a mailbox that holds unreadable or oddly answered messages and check, by the
 * subjects that come back, that the readable mail still arrives. They run against Dovecot
 * directly, against Dovecot through a proxy that replaces chosen answers, or against a scripted
 * server that decides per UID what can be read. Most first take a sync token or page token, then
 * change the mailbox or the answers, and list again from that token. A session from `openSession`
 * stands for another device, which has to find the unreadable messages by itself.
 */
import { expect, test } from 'vitest'
import { openAnsweringProxy } from '#tests/support/mail-servers/answering-proxy.ts'
import { damageMail } from '#tests/support/mail-servers/damage-mail.ts'
import {
  openImap,
  openScriptedImap,
  openSession,
  plainMessage,
} from '#tests/support/mail-servers/open-imap.ts'
import { scriptInbox } from '#tests/support/mailbox/scripted-inbox.ts'
import { classifyImapFailure } from '../classify-failure.ts'
import type { NativeListPage } from '../native-imap.ts'

/**
 * Keeps the order of the page, so an expectation checks order as well as content: full listings
 * run from newest to oldest, updates from oldest to newest.
 */
const subjectsOf = ({ emails }: NativeListPage) => emails.map(({ subject }) => subject).join(' ')

/** Opens an IMAP session whose connection to Dovecot goes through a proxy. */
const openThroughProxy = async () => {
  const { account, credentials, deliver } = await openImap()
  const proxy = await openAnsweringProxy(account.tlsPort)
  const throughProxy = { ...credentials, imap: { ...credentials.imap, port: proxy.tlsPort } }
  return { imap: openSession(throughProxy), account, proxy, deliver }
}

test('a damaged message hides no other: for a new device, for one that knew the folder, and later', async () => {
  const { imap, credentials, account, deliver } = await openImap()
  const deliverAll = async (subjects: readonly string[]) => {
    for (const subject of subjects) await deliver(plainMessage(subject))
  }
  await deliverAll(['a', 'b'])
  const { syncToken } = await imap.list({})
  // Both tokens mark the state after "b". This one stays unused until the end, where it has to
  // lead past both damaged messages at once.
  const { syncToken: tokenOfOther } = await imap.list({ includeBody: false })
  await deliverAll(['c', 'damaged', 'd', 'e'])
  damageMail(account.address, 'damaged')

  const news = await imap.list({ syncToken })
  expect([subjectsOf(news), news.deleted]).toEqual(['c d e', []])
  expect(subjectsOf(await openSession(credentials).list({}))).toBe('e d c b a')
  // The damaged message is the only new one.
  await deliverAll(['damaged too'])
  damageMail(account.address, 'damaged too')
  // An update without any mail must still return a token from which the next update can find "f".
  const { syncToken: later, ...none } = await imap.list({ syncToken: news.syncToken })
  expect(subjectsOf({ ...none, syncToken: later })).toBe('')
  await deliverAll(['f'])
  expect(subjectsOf(await imap.list({ syncToken: later }))).toBe('f')
  expect(subjectsOf(await imap.list({ syncToken: tokenOfOther }))).toBe('c d e f')
})

test('a listing that fails at many damaged messages does not count as a lost connection, and the next one continues', async () => {
  const { imap, account, deliver } = await openImap()
  for (const subject of ['a', ...Array.from('123456', n => `damaged ${n}`), 'b'])
    await deliver(plainMessage(subject))
  damageMail(account.address, 'damaged')
  // The reader repeats an operation after each of the first ten breaks. A further break ends it,
  // and since messages were left out by then, the error becomes `provider_unavailable` instead of
  // a lost connection. The second listing uses the same session because `createRunReading` keeps
  // what it has learned between calls.
  const failure: unknown = await imap.list({}).catch(error => error)
  expect(classifyImapFailure(failure)).toMatchObject({ classification: 'server' })
  expect(subjectsOf(await imap.list({}))).toBe('b a')
})

test('a message that was damaged after its server had stored its date stops no page', async () => {
  const { imap, credentials, account, deliver } = await openImap()
  // Newest first, so that each page searches for dates below it.
  for (const [index, subject] of ['damaged', 'c', 'b', 'a'].entries())
    await deliver(`Date: ${new Date(Date.UTC(2025, 0, 9 - index)).toUTCString()}\r\n${plainMessage(subject)}`)
  // Dovecot stores the dates when a second connection asks for them.
  for (const device of [imap, openSession(credentials)]) await device.list({ includeBody: false })
  damageMail(account.address, 'damaged')
  const other = openSession(credentials)
  const listed = new Set<string>()
  let pageToken: string | null | undefined
  do {
    // With one message per page, a page that failed or ended the paging at the damaged message
    // would keep the older ones out of `listed`.
    const page = await other.list({ limit: 1, fillsGaps: true, ...(pageToken && { pageToken }) })
    for (const { subject } of page.emails) listed.add(subject)
    pageToken = page.pageToken
  } while (pageToken)
  expect([...listed].sort()).toEqual(['a', 'b', 'c'])
})

test.each([
  ['12 file names of 90,000 letters', 12, 90_000],
  ['9,500 files', 9500, 4],
])('%s hide no other mail', async (_, count, nameLength) => {
  const { imap, deliver } = await openImap()
  // The first case puts 12 × 90,000 = 1,080,000 letters of file names into one message, the second
  // 9,500 parts with names of four letters.
  const part = `--x\r\nContent-Type: text/plain; name="${'n'.repeat(nameLength)}"\r\n\r\nText\r\n`
  await deliver(plainMessage('before'))
  await deliver(
    `Subject: crafted\r\nContent-Type: multipart/mixed; boundary=x\r\n\r\n${part.repeat(count)}--x--\r\n`,
  )
  await deliver(plainMessage('after'))
  expect(subjectsOf(await imap.list({ includeBody: false }))).toBe('after crafted before')
})

test.each(['TAG OK Done', 'TAG NO Not now', '* BYE Back soon'])(
  'one answer "%s" hides no message',
  async answer => {
    const { imap, proxy, deliver } = await openThroughProxy()
    for (const subject of ['a', 'b', 'c']) await deliver(plainMessage(subject))
    // If this hits the reading of all three messages, an empty OK or a NO makes the reader ask
    // again in halves, newest first: "c" and "b", then "a". After a BYE the whole operation runs
    // again on a new connection.
    proxy.answer(/^\w+ UID FETCH/, answer, 1)
    expect(subjectsOf(await imap.list({}))).toBe('c b a')
  },
)

test.each(['TAG OK Done', 'TAG NO Not now', '* BYE Back soon'])(
  'while a server answers every FETCH with "%s", no message is blamed',
  async answer => {
    const { imap, proxy, deliver } = await openThroughProxy()
    await deliver(plainMessage('a'))
    // Taken before the proxy interferes, since this listing needs working FETCH answers itself.
    const { syncToken } = await imap.list({})
    await deliver(plainMessage('b'))
    const recover = proxy.answer(/^\w+ UID FETCH/, answer)
    // `#assertServes` throws before a failure is noted when even the flags of an existing message
    // get no answer. Otherwise six updates could add up against "b", and it would be missing
    // below.
    for (let update = 0; update < 6; update++) await expect(imap.list({ syncToken })).rejects.toThrow()
    recover()
    expect(subjectsOf(await imap.list({ syncToken }))).toBe('b')
  },
)

test('a message that is refused once comes with the next update, and one that always is delays no other', async () => {
  const { imap, credentials, server } = await openScriptedImap()
  const inbox = scriptInbox(server, [1])
  const { syncToken } = await imap.list({ includeBody: false })
  inbox.uids = [1, 2, 3, 4]
  inbox.unreadable.add(2).add(3)
  const list = (token: string) => imap.list({ syncToken: token, includeBody: false })
  const first = await list(syncToken)
  expect(subjectsOf(first)).toBe('4')
  const newDevice = openSession(credentials)
  const page = await newDevice.list({ includeBody: false })
  expect(subjectsOf(page)).toBe('4 1')
  inbox.unreadable.delete(2)
  // The update brings 4 a second time: the token of a page that lacked 2 must not skip 2, even if
  // later messages are repeated.
  expect(subjectsOf(await newDevice.list({ syncToken: page.syncToken, includeBody: false }))).toBe('2 4')
  const second = await list(first.syncToken)
  expect(subjectsOf(second)).toBe('2 4')
  // Message 3 has now failed twice in this session and no longer holds the token back, so neither
  // 2 nor 4 is repeated.
  expect(subjectsOf(await list(second.syncToken))).toBe('')
})

test('a message without a readable body is listed without it', async () => {
  const { imap, server } = await openScriptedImap()
  scriptInbox(server, [1, 2, 3])
  server.answer(/^UID FETCH/, ({ text }) => {
    // "1:3" gives 1 and 3, and a single "2" gives 2 for both. A set with commas would give NaN and
    // match no message.
    const [first = 0, last = first] = (text.split(' ')[2] ?? '').split(':').map(Number)
    const isBody = text.includes('[]')
    // Refuses every range that includes 2, such as 1:3 or 2:3, so the bodies of 1 and 3 arrive
    // only once they are asked for without it.
    if (isBody && first <= 2 && last >= 2) return ['NO Cannot read it']
    const uids = [1, 2, 3].filter(uid => uid >= first && uid <= last)
    // The literal in the row announces the length of this text, 14 for the header of message 1 and
    // 19 with its body. Characters equal bytes here because the text is ASCII.
    const content = (uid: number) => `Subject: ${uid}\r\n\r\n${isBody ? `Text${uid}` : ''}`
    const rowOf = (uid: number) =>
      `* ${uid} FETCH (UID ${uid} RFC822.SIZE 20 BODY[${isBody ? '' : 'HEADER'}] {${content(uid).length}}\r\n${content(uid)})`
    return [...uids.map(rowOf), 'OK Done']
  })
  const { emails } = await imap.list({})
  expect(emails.map(({ subject, textBody }) => [subject, textBody?.trim()])).toEqual([
    ['3', 'Text3'],
    ['2', undefined],
    ['1', 'Text1'],
  ])
})
