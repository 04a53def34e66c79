/*
 * Checks how a conversation is put together from a search of the folders and from the members the
 * index passes in, and which failures may be skipped. Sessions from openImap deliver mail and read
 * it back, while scripted ones answer commands with fixed lines and log what was sent. Most calls
 * use `THREAD`, so a delivered message belongs to the conversation through its own Message-ID or a
 * header that names that root.
 */
import { expect, test } from 'vitest'
import { encodeBase64Url } from '#shared/mail/attachment-url.ts'
import { IMAP_RFC_THREAD_V1_PREFIX, imapRfcThreadId } from '#shared/mail/imap-thread-ids.ts'
import { openAnsweringProxy } from '#tests/support/mail-servers/answering-proxy.ts'
import { damageMail } from '#tests/support/mail-servers/damage-mail.ts'
import { openImap, openScriptedImap, openSession } from '#tests/support/mail-servers/open-imap.ts'
import { nestedParts, rawMail } from '#tests/support/mail-servers/raw-mail.ts'

/**
 * Version 1 ids carry only the root and no account, so the same id works in each test's mailbox.
 */
const threadIdOf = (root: string) => `${IMAP_RFC_THREAD_V1_PREFIX}${encodeBase64Url(root)}`
const THREAD = threadIdOf('root@mail.test')
const REPLY = 'References: <root@mail.test>'

/**
 * The day sets the place in the result, which is sorted by date. Further headers in `rest` come
 * before the blank line that starts the text.
 */
const mail = (name: string, day: number, ...rest: (string | Buffer)[]) =>
  rawMail(
    `Message-ID: <${name}@mail.test>`,
    `Subject: ${name}`,
    `Date: ${day} Mar 2024 09:00:00 +0000`,
    ...rest,
    '',
    `Text of ${name}`,
  )

test('a conversation in three folders is returned by date, with the members that only the index knows', async () => {
  const { imap, other, deliver, credentials } = await openImap()
  const root = await deliver(mail('root', 1), { folder: 'Archive' })
  await deliver(mail('last', 4, 'References: <root@mail.test> <mine@mail.test>'))
  await deliver(mail('mine', 2, 'In-Reply-To: <root@mail.test>'), { folder: 'Sent' })
  // It refers to another root, so the search cannot find it and it must come from the member ids.
  const indexed = await deliver(mail('indexed', 3, 'References: <rewritten@relay.test>'))
  // Its Message-ID ends in the text of the wanted root, and IMAP header searches match substrings.
  // It must still stay out of the conversation.
  await deliver(mail('uproot', 1))
  // Its parent cannot contain mail or be opened.
  await other.mailboxCreate('Projects/2024')
  // A UID without a message, a different UIDVALIDITY and an id that is no message reference: each
  // is left out without failing the call.
  const vanished = [indexed.replace(/\d+$/, '99'), indexed.replace(/\d+:\d+$/, '1:1'), 'local-draft']

  const threadId = `${imapRfcThreadId(credentials.account_id, [], null, '<root@mail.test>')}`
  // `indexed` is given twice and `root` is also found by the search, yet each appears once.
  const thread = await imap.thread(threadId, undefined, 'foreground', [indexed, root, indexed, ...vanished])
  expect(thread.map(({ folderId, textBody }) => `${folderId}: ${textBody?.trim()}`)).toEqual([
    'Archive: Text of root',
    'Sent: Text of mine',
    'INBOX: Text of indexed',
    'INBOX: Text of last',
  ])
  expect(await imap.thread(THREAD, 'Sent')).toMatchObject([{ subject: 'mine' }])
  // Reading ahead needs the bodies of known members, and searches for nothing else.
  const known = await imap.thread(THREAD, undefined, 'prefetch', [indexed, root, ...vanished])
  // The messages `mine` and `last` are missing because nothing was searched.
  expect(known.map(({ textBody }) => textBody?.trim())).toEqual(['Text of root', 'Text of indexed'])
  expect(await imap.thread(root, 'Archive')).toMatchObject([{ subject: 'root', threadId, unread: true }])
})

test('200 members are read, and one more is refused, in another folder or in the index', async () => {
  const { imap, other, deliver } = await openImap()
  for (let n = 0; n < 25; n++) await deliver(mail(`reply${n}`, 2, REPLY))
  await other.mailboxOpen('INBOX')
  // Each copy doubles the folder: 25, 50, 100, then 200 messages, all with the header that names
  // the root.
  for (const count of [25, 50, 100]) await other.messageCopy(`1:${count}`, 'INBOX')
  expect(await imap.thread(THREAD)).toHaveLength(200)

  const tooLarge = { code: 'thread_too_large' }
  // It names no root, so the search still finds 200, and the one missing member makes 201.
  const indexed = await deliver(mail('indexed', 3))
  await expect(imap.thread(THREAD, undefined, 'foreground', [indexed])).rejects.toMatchObject(tooLarge)
  // The limit counts across folders: 200 replies in INBOX and this root make 201, without any
  // indexed member.
  await deliver(mail('root', 1), { folder: 'Sent' })
  await expect(imap.thread(THREAD)).rejects.toMatchObject(tooLarge)
})

test('a damaged message hides no other member of a conversation, even if its folder can no longer be searched', async () => {
  const { imap, account, credentials, deliver } = await openImap()
  await deliver(mail('root', 1), { folder: 'Archive' })
  const members = [await deliver(mail('damaged', 2, REPLY)), await deliver(mail('reply', 3, REPLY))]
  damageMail(account.address, 'damaged')
  for (const priority of ['foreground', 'prefetch'] as const) {
    const thread = await imap.thread(THREAD, undefined, priority, members)
    // Only the foreground call searches Archive. The root is not among the given members, so
    // reading ahead cannot return it.
    const found = priority === 'foreground' ? ['Text of root'] : []
    expect(thread.map(({ textBody }) => textBody?.trim())).toEqual([...found, 'Text of reply'])
  }
  // Dovecot 2.3 returns this itself, because of the damaged message.
  const proxy = await openAnsweringProxy(account.tlsPort)
  proxy.answer(/SEARCH/, 'TAG NO Not now')
  const refused = openSession({ ...credentials, imap: { ...credentials.imap, port: proxy.tlsPort } })
  // The only folder searched was refused and no members are given, so the refusal is thrown
  // instead of returning an empty conversation.
  await expect(refused.thread(THREAD, 'INBOX')).rejects.toThrow('IMAP search failed')
})

test('if the server cannot search, the conversation consists of the indexed members', async () => {
  const { imap, deliver } = await openImap({ search_scope: 'none' })
  const members = [await deliver(mail('reply', 2, REPLY)), await deliver(mail('root', 1))]
  // It belongs to the conversation by its header, but neither a search nor the index reports it,
  // so it is absent below.
  await deliver(mail('unknown', 3, REPLY))
  const thread = await imap.thread(THREAD, undefined, 'foreground', members)
  expect(thread.map(({ subject }) => subject)).toEqual(['root', 'reply'])
  await expect(imap.thread(THREAD)).rejects.toThrow('Thread members are not indexed yet')
})

test('messages of 10,000 nested parts appear without a body, found or indexed', async () => {
  const { imap, deliver } = await openImap()
  await deliver(mail('root', 1))
  await deliver(mail('found', 2, REPLY, nestedParts(10_000)))
  const indexed = await deliver(mail('indexed', 3, nestedParts(10_000)))
  const thread = await imap.thread(THREAD, undefined, 'foreground', [indexed])
  // Tests for the key itself, since a missing body differs from one that is empty or null.
  expect(thread.map(email => [email.subject, 'textBody' in email])).toEqual([
    ['root', true],
    ['found', false],
    ['indexed', false],
  ])
})

// In order: no known prefix, a root that cannot be read, an empty root, and a version 2 id made
// for another account.
test.each([
  ['18c2f0a1b2c3d4e5', 'Unsupported IMAP thread identity'],
  [`${IMAP_RFC_THREAD_V1_PREFIX}*`, 'Invalid RFC thread identity'],
  [threadIdOf(''), 'Invalid RFC thread identity'],
  [`${imapRfcThreadId('imap-bob@mail.test', [], null, '<a@b>')}`, 'The thread belongs to another mailbox'],
])('the thread id %s never reaches the server', async (threadId, message) => {
  const { imap, server } = await openScriptedImap()
  await expect(imap.thread(threadId)).rejects.toThrow(message)
  // The id is checked before a folder is listed or opened, so not even a first command is sent.
  expect(server.commands).toEqual([])
})

test('a folder that is visible but cannot be opened hides no conversation', async () => {
  const { imap, server } = await openScriptedImap()
  server.answer(/^LIST/, ['* LIST () "/" Shared', '* LIST () "/" INBOX', 'OK Done'])
  server.answer(/^EXAMINE .*Shared/, ['NO [NOPERM] Permission denied'])
  // One of two folders was refused, so the result is empty. With Shared as the only folder, every
  // folder is refused and the error is thrown.
  expect(await imap.thread(THREAD)).toEqual([])
  await expect(imap.thread(THREAD, 'Shared')).rejects.toThrow()
})

test('a crafted root creates no second command', async () => {
  const { imap, server, sent } = await openScriptedImap()
  // The folder must open successfully, or the call would end before it builds a search.
  server.answer(/^EXAMINE/, ['* 1 EXISTS', '* OK [UIDVALIDITY 1] Fine', '* OK [UIDNEXT 2] Fine', 'OK Done'])
  server.answer(/^UID SEARCH/, ['* SEARCH', 'OK Done'])
  await expect(imap.thread(threadIdOf('a\r\nX DELETE INBOX\r\n'), 'INBOX')).rejects.toThrow()
  expect(await imap.thread(threadIdOf('a" ALL "'), 'INBOX')).toEqual([])
  // The one match is the search for the second root, whose quotes are escaped and so stay inside
  // the string. The root with line breaks led to neither a search nor a DELETE.
  expect(sent(/SEARCH|DELETE/)).toEqual([expect.stringContaining('"a\\" ALL \\""')])
})
