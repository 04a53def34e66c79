/*
 * Changes mail through the public NativeImap methods and checks both the outcome and the way to
 * it. Tests with openImap deliver real messages and read the end state back, while those with
 * openScriptedImap give the server fixed answers and compare the commands it received. An answer
 * has to be registered before the call that triggers it, and one registered later for the same
 * command takes over, which lets a test change the server's behaviour halfway. The scripted tests
 * concentrate on what is hard to provoke otherwise: refusals, connections that break in the middle
 * of a change, and folders that vanish.
 */
import { expect, test } from 'vitest'
import { FOLDER_READ_WATERMARK_SLACK_MS } from '#shared/mail/limits.ts'
import { openImap, openScriptedImap, plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { scriptInbox } from '#tests/support/mailbox/scripted-inbox.ts'
import { _nativeCall } from '../direct-failures.ts'
import { messageRef } from '../message-ref.ts'
import type { NativeImap, NativeListParams } from '../native-imap.ts'

/**
 * Joins the subjects in the order of the list, so that one string checks both content and order.
 * An empty folder gives an empty string.
 */
const subjectsIn = async (imap: NativeImap, params: NativeListParams = {}) =>
  (await imap.list(params)).emails.map(({ subject }) => subject).join(' ')

const openWithOneMessage = async (capabilities: string[]) => {
  // The capabilities decide which route a move or deletion takes, so each test names exactly those
  // it needs. The inbox holds a single message with UID 5.
  const mailbox = await openScriptedImap({}, capabilities)
  scriptInbox(mailbox.server, [5])
  return mailbox
}

test('flags change on the given messages of several folders, and on no other', async () => {
  const { imap, deliver } = await openImap()
  const ids = [await deliver(plainMessage('a')), await deliver(plainMessage('b'), { folder: 'Sent' })]
  const bystander = await deliver(plainMessage('c'))
  // The steps build on each other: each one changes one flag and has to leave the other as the
  // step before left it. After "star", for example, "mark_unread" must keep isStarred true.
  const steps = [
    ['mark_read', { unread: false, isStarred: false }],
    ['star', { unread: false, isStarred: true }],
    ['mark_unread', { unread: true, isStarred: true }],
    ['unstar', { unread: true, isStarred: false }],
  ] as const
  for (const [action, state] of steps) {
    // Each id is given twice, which must not cause an error. The result is empty because a flag
    // change gives no message a new id.
    expect(await imap.mutate([...ids, ...ids], action)).toEqual([])
    for (const id of ids) expect(await imap.read(id)).toMatchObject(state)
    expect(await imap.read(bystander)).toMatchObject({ unread: true, isStarred: false })
  }
})

test('a move returns the new ids, and leaves messages that are already in the destination', async () => {
  const { imap, deliver } = await openImap()
  const there = await deliver(plainMessage('there'), { folder: 'Trash' })
  const [a, b] = [await deliver(plainMessage('a')), await deliver(plainMessage('b'))]
  const results = await imap.mutate([b, there, a], 'trash')
  // Results are grouped by source folder, in the order in which the folders first occur. Since b
  // is from the inbox, both inbox messages come first, and the message from Trash comes last
  // although it was given second.
  expect(results.map(({ sourceId, didMove }) => [sourceId, didMove])).toEqual([
    [b, true],
    [a, true],
    [there, false],
  ])
  // The new ids follow the order of the results, so the first belongs to b and the second to a.
  const [movedB = '', movedA = ''] = results.map(({ destinationId }) => destinationId)
  expect(await imap.read(movedB)).toMatchObject({ subject: 'b', folderId: 'Trash' })
  // Using the returned id for another move proves that it is a working reference and not just a
  // well-formed string.
  expect(await imap.mutate([movedA], 'move', 'Trash', 'Sent')).toMatchObject([{ destinationFolder: 'Sent' }])
  expect([await subjectsIn(imap), await subjectsIn(imap, { folderId: 'Sent' })]).toEqual(['', 'a'])
  // Without a destination there is nothing to ask the server, so the request itself is invalid.
  // With a destination that does not exist, it is the server that refuses.
  await expect(imap.mutate([there], 'move')).rejects.toMatchObject({ code: 'invalid_request' })
  await expect(imap.mutate([there], 'move', 'Trash', 'Missing')).rejects.toThrow('IMAP move failed')
})

test('a deletion only removes the given messages, and nothing if one of them is missing or foreign', async () => {
  const { imap, credentials, other, deliver } = await openImap()
  const [a, b] = [await deliver(plainMessage('a')), await deliver(plainMessage('b'))]
  // This message already has the \Deleted flag, as if another mail program had set it. A plain
  // EXPUNGE would remove it along with a, so it shows whether the deletion is limited to the given
  // UIDs.
  await deliver(plainMessage('marked'), { flags: ['\\Deleted'] })
  await imap.mutate([a], 'delete')
  // Since a is already gone, the whole call has to fail before b is touched.
  await expect(imap.mutate([a, b], 'delete')).rejects.toMatchObject({ code: 'not_found' })
  // This reference carries UIDVALIDITY 1, which differs from that of b. UIDs of two numberings
  // cannot be used in one command.
  const ofOlderFolder = messageRef(credentials.account_id, 'INBOX', 1, 3)
  await expect(imap.mutate([b, ofOlderFolder], 'delete')).rejects.toThrow('Mixed IMAP UIDVALIDITY')
  expect(await subjectsIn(imap)).toBe('b')
  // The two that remain are b and the message that was marked beforehand, which the list above
  // does not show.
  expect(await other.status('INBOX', { messages: true })).toMatchObject({ messages: 2 })
})

test.each([
  ['delete', ['MOVE']],
  ['move', []],
] as const)('"%s" is not tried on a server with only %j', async (action, capabilities) => {
  // MOVE alone is not enough for a deletion, which needs UIDPLUS to expunge single UIDs. A move
  // can use either of the two, so it is only refused when both are missing.
  const { imap, sent, ref } = await openWithOneMessage([...capabilities])
  await expect(imap.mutate([ref(5)], action, 'INBOX', 'Old')).rejects.toMatchObject({ code: 'unsupported' })
  expect(sent(/STORE|COPY|EXPUNGE/)).toEqual([])
})

test('without MOVE a message is copied, and only its own UID is expunged', async () => {
  const { imap, server, sent, ref } = await openWithOneMessage(['UIDPLUS'])
  // The answer has no COPYUID, so the new UID stays unknown and the expected result has no
  // destinationId.
  server.answer(/^UID COPY/, ['OK Done'])
  expect(await imap.mutate([ref(5)], 'move', 'INBOX', 'Old')).toEqual([
    { sourceId: ref(5), destinationFolder: 'Old', didMove: true },
  ])
  // UID EXPUNGE names the message. An EXPUNGE without a UID would also remove other messages that
  // are marked as deleted.
  expect(sent(/COPY|EXPUNGE/)).toEqual(['UID COPY 5 Old', 'UID EXPUNGE 5'])
})

test('a long conversation moves as a whole, in commands that no server cuts off', async () => {
  const { imap, server, sent, ref } = await openScriptedImap({}, ['MOVE'])
  // Odd numbers from 1 to 799 have no neighbours, so they cannot be shortened to a range such as
  // 1:400. This makes the command as long as 400 messages can make it.
  const uids = Array.from({ length: 400 }, (_, n) => 2 * n + 1)
  scriptInbox(server, uids)
  server.answer(/^UID MOVE/, ['OK Done'])
  const ids = uids.map(uid => ref(uid))
  expect(await imap.mutate(ids, 'move', 'INBOX', 'Old')).toHaveLength(400)
  const sets = sent(/^UID MOVE/).map(command => command.split(' ')[2]?.split(','))
  expect(sets.map(set => set?.length)).toEqual([350, 50])
  // Put back together, the sets contain each UID once and in the original order, so nothing is
  // lost or repeated where they are split.
  expect(sets.flat().map(Number)).toEqual(uids)
})

// The columns are the UIDVALIDITY in COPYUID, the end of the answer to STATUS, and the UIDVALIDITY
// expected in the new id. The source folder has 1 and the destination 77. A reported 1 is
// corrected to 77 if STATUS confirms that value; with a reported 3, or without the confirmation,
// no id is returned, as it could point to the wrong message.
test.each([
  ["the destination's", 77, 'OK Done', 77],
  ["the source's", 1, 'OK Done', 77],
  ['a third', 3, 'OK Done', undefined],
  ['an unconfirmed', 1, 'NO Not now', undefined],
])('COPYUID with %s UIDVALIDITY', async (_, reported, statusEnd, validity) => {
  const { imap, credentials, server, ref } = await openWithOneMessage(['MOVE'])
  // COPYUID says that UID 5 of the source has become UID 9 of the destination.
  server.answer(/^UID MOVE/, [`* OK [COPYUID ${reported} 5 9] Moved`, 'OK Done'])
  server.answer(/^STATUS/, ['* STATUS Old (UIDVALIDITY 77)', statusEnd])
  const [result] = await imap.mutate([ref(5)], 'move', 'INBOX', 'Old')
  // The server confirmed the move in each case, so doubt about the new id must not make it look as
  // if the message had stayed.
  expect(result?.didMove).toBe(true)
  expect(result?.destinationId).toBe(validity && messageRef(credentials.account_id, 'Old', validity, 9))
})

test('a refused change is reported as refused, but one whose connection broke may be tried again', async () => {
  const { imap, server, ref } = await openWithOneMessage(['UIDPLUS'])
  // All three changes send UID STORE, the deletion in order to set \Deleted first, so one scripted
  // answer reaches each of them.
  const changes = [
    () => imap.mutate([ref(5)], 'star'),
    () => imap.mutate([ref(5)], 'delete'),
    () => imap.markFolderRead('INBOX'),
  ]
  server.answer(/^UID STORE/, ['NO Not allowed'])
  for (const change of changes) await expect(change()).rejects.toMatchObject({ code: 'provider_rejected' })
  // Closing the socket instead of answering leaves open whether the server made the change. That
  // must not look like a refusal, which is final.
  server.answer(/^UID STORE/, (_, socket) => {
    socket.destroy()
    return []
  })
  for (const change of changes) await expect(change()).rejects.toMatchObject({ code: 'NoConnection' })
})

// The response code decides: the first two describe a passing state in which a later attempt can
// succeed, whereas a full mailbox stays full.
test.each([
  ['[UNAVAILABLE] Back in a minute', 'provider_unavailable'],
  ['[LIMIT] Rate limit hit', 'provider_unavailable'],
  ['[OVERQUOTA] The mailbox is full', 'provider_rejected'],
])('a change that is answered with "NO %s" fails as %s', async (answer, code) => {
  const { imap, server, ref } = await openWithOneMessage(['MOVE', 'UIDPLUS'])
  server.answer(/^UID (STORE|MOVE)/, [`NO ${answer}`])
  const changes = [
    () => imap.mutate([ref(5)], 'star'),
    () => imap.mutate([ref(5)], 'delete'),
    () => imap.mutate([ref(5)], 'move', 'INBOX', 'Old'),
    () => imap.markFolderRead('INBOX'),
  ]
  for (const change of changes) await expect(_nativeCall<unknown>(change)).rejects.toMatchObject({ code })
  // Marking a folder read starts with a search, so a refusal there has to be classified in the
  // same way as one of the STORE command.
  server.answer(/^UID SEARCH/, [`NO ${answer}`])
  await expect(_nativeCall(() => imap.markFolderRead('INBOX'))).rejects.toMatchObject({ code })
})

test('a message that the server moved before the connection broke is found in its new folder', async () => {
  const { imap, server, sent, ref } = await openScriptedImap({}, ['MOVE'])
  const inbox = scriptInbox(server, [4, 5])
  // The subject is the same for each row, so only the Message-ID tells the messages apart.
  const rowOf = (uid: number, id: string) =>
    `* ${uid} FETCH (UID ${uid} ENVELOPE (NIL "5" NIL NIL NIL NIL NIL NIL NIL "<${id}@mail.test>"))`
  // The message can be fetched only as long as the inbox lists it, so changing inbox.uids later is
  // enough to make it vanish.
  server.answer(/^UID FETCH 5 .*ENVELOPE/, () =>
    inbox.uids.includes(5) ? [rowOf(5, 'five'), 'OK Done'] : ['OK Done'],
  )
  // This server ignores the id in the search.
  server.answer(/^UID SEARCH.* HEADER MESSAGE-ID <five@mail.test>/i, ['* SEARCH 3 9 12', 'OK Done'])
  // UIDs 3 and 9 both carry the Message-ID that is looked for, and 12 has another. The later
  // expectations show that 9, the higher of the two matches, is taken for the moved message.
  const inOld = [rowOf(3, 'five'), rowOf(9, 'five'), rowOf(12, 'other')]
  server.answer(/^UID FETCH 3,9,12 .*ENVELOPE/, [...inOld, 'OK Done'])
  const breakOff = (_: unknown, socket: { destroy(): unknown }) => {
    socket.destroy()
    return []
  }
  server.answer(/^UID MOVE/, breakOff)
  await expect(imap.mutate([ref(5)], 'move', 'INBOX', 'Old')).rejects.toMatchObject({ code: 'NoConnection' })
  // From here on the server behaves as if it had finished the move before the connection broke.
  inbox.uids = [4]
  await imap.mutate([ref(5)], 'mark_read', 'INBOX')
  // The flag is set on UID 9 in the new folder, although the caller still uses the old reference
  // to the inbox.
  expect(sent(/^(SELECT|UID STORE)/).slice(-2)).toEqual(['SELECT Old', 'UID STORE 9 +FLAGS.SILENT (\\Seen)'])
  const moved = { sourceId: ref(5), destinationId: ref(9, 'Old'), destinationFolder: 'Old', didMove: true }
  // Repeating the move reports success with the new id, and the next check shows that no second
  // UID MOVE was sent for it.
  expect(await imap.mutate([ref(5)], 'move', 'INBOX', 'Old')).toEqual([moved])
  expect(sent(/^UID MOVE/)).toHaveLength(1)
  // The successful report ended the memory of the interrupted move, so the old reference now leads
  // nowhere.
  await expect(imap.mutate([ref(5)], 'move', 'INBOX', 'Old')).rejects.toMatchObject({ code: 'not_found' })
})

test('"mark all read" leaves mail unread that arrived after the click', async () => {
  const { imap, deliver } = await openImap()
  const clickedAtMs = Date.parse('2024-03-03T12:00Z')
  const lastMs = clickedAtMs + FOLDER_READ_WATERMARK_SLACK_MS
  // "last" arrives exactly at the end of the tolerated time and still counts as read, while
  // "later" misses it by one second, the smallest step of an IMAP arrival time.
  const arrivals = { later: lastMs + 1000, last: lastMs, old: Date.parse('2020-01-01'), today: Date.now() }
  for (const [subject, atMs] of Object.entries(arrivals))
    await deliver(plainMessage(subject), { arrivedAt: new Date(atMs) })
  const unread = () => subjectsIn(imap, { filters: { unread: true } })
  await imap.markFolderRead('INBOX', clickedAtMs)
  expect(await unread()).toBe('today later')
  await imap.markFolderRead('INBOX')
  // The second call finds no unread mail and has to succeed without doing anything.
  await imap.markFolderRead('INBOX')
  expect(await unread()).toBe('')
})

test('mail of a deleted folder is only searched where its UIDs may be, and counts as deleted too', async () => {
  const { imap, server, sent, ref } = await openScriptedImap({}, ['LIST-STATUS'])
  const folders = [
    ['Offers', 2],
    ['Ideas', 1],
    ['Bills', 3],
  ] as const
  // With LIST-STATUS one answer gives both the folders and their UIDVALIDITY values. The lost
  // reference has UIDVALIDITY 1, so of the three only Ideas can be the same folder under a new
  // name.
  server.answer(/^LIST "" "\*"/, () => [
    ...folders.map(([name]) => `* LIST () "/" ${name}`),
    ...folders.map(([name, validity]) => `* STATUS ${name} (UIDVALIDITY ${validity})`),
    'OK Done',
  ])
  server.answer(/^SELECT Plans/, ['NO [NONEXISTENT] No such folder'])
  // No folder returns the message, so the search ends without a result.
  server.answer(/^UID FETCH/, ['OK Done'])
  const copyNotes = { messageIdOf: async () => '<plans@mail.test>', earlier: undefined, note: async () => {} }
  const change = imap.mutate([ref(5, 'Plans')], 'mark_read', 'Plans', undefined, copyNotes)
  await expect(change).rejects.toMatchObject({ code: 'not_found' })
  expect(sent(/^EXAMINE/)).toEqual(['EXAMINE Ideas'])
  // Marking a whole folder read has no message to follow to another folder, so the missing folder
  // is reported directly.
  await expect(imap.markFolderRead('Plans')).rejects.toMatchObject({ code: 'not_found' })
})

test('a change of mail in a renamed folder that is busy is tried again', async () => {
  const { imap, server, ref } = await openScriptedImap({}, ['LIST-STATUS'])
  server.answer(/^LIST "" "\*"/, ['* LIST () "/" Ideas', '* STATUS Ideas (UIDVALIDITY 1)', 'OK Done'])
  server.answer(/^SELECT Plans/, ['NO [NONEXISTENT] No such folder'])
  // Ideas is the only candidate, and whether it holds the message cannot be found out now.
  // Reporting it as missing would give the change up, so the failure has to count as temporary.
  server.answer(/^EXAMINE Ideas/, ['NO [INUSE] Not at the moment'])
  const copyNotes = { messageIdOf: async () => '<plans@mail.test>', earlier: undefined, note: async () => {} }
  const change = _nativeCall(() => imap.mutate([ref(5, 'Plans')], 'mark_read', 'Plans', undefined, copyNotes))
  await expect(change).rejects.toMatchObject({ code: 'provider_unavailable' })
})

test('a mark returns the new id of mail in a renumbered folder, and none if only the folder is new', async () => {
  const { imap, other, deliver } = await openImap()
  // Loading the folder list before Plans exists means that the first change meets a folder the
  // list does not know.
  await imap.folders()
  const fillFolder = async () => {
    await other.mailboxCreate('Plans')
    return deliver(`Message-ID: <plans@mail.test>\r\n${plainMessage('Plans')}`, { folder: 'Plans' })
  }
  const copyNotes = { messageIdOf: async () => '<plans@mail.test>', earlier: undefined, note: async () => {} }
  const star = (id: string) => imap.mutate([id], 'star', undefined, undefined, copyNotes)
  const former = await fillFolder()
  // The folder counts as lost at first, but the message is found under its old id. An unchanged id
  // is not reported as a move.
  expect(await star(former)).toEqual([])
  // Deleting the folder and creating it again gives it a new UIDVALIDITY, which makes the former
  // id invalid although name and message are the same.
  await other.mailboxDelete('Plans')
  const destinationId = await fillFolder()
  const moved = { sourceId: former, destinationId, destinationFolder: 'Plans', didMove: true }
  expect(await star(former)).toEqual([moved])
})

test('mail that also came by a mailing list keeps its copies apart when its folder is renumbered', async () => {
  const { imap, other, deliver } = await openImap()
  // Both copies get the same Message-ID, so only the subject shows which one a reference has led
  // to.
  const subjects = ['Plans', '[Club] Plans']
  const fillFolder = async () => {
    await other.mailboxCreate('Plans')
    const ids = new Map<string, string>()
    for (const subject of subjects) {
      const message = `Message-ID: <plans@mail.test>\r\n${plainMessage(subject)}`
      ids.set(await deliver(message, { folder: 'Plans' }), subject)
    }
    return ids
  }
  const former = await fillFolder()
  await other.mailboxDelete('Plans')
  await fillFolder()
  const copyNotes = { messageIdOf: async () => '<plans@mail.test>', earlier: undefined, note: async () => {} }
  // The references are passed in reverse order of arrival. Pairing old and new copies by their
  // position in the call would swap them.
  const newestFirst = [...former.keys()].toReversed()
  const archive = (ids: readonly string[]) => imap.mutate(ids, 'archive', 'Plans', undefined, copyNotes)
  // Changing no message is better than changing the wrong one.
  await expect(archive(newestFirst.slice(0, 1))).rejects.toMatchObject({ code: 'history_expired' })
  const results = await archive(newestFirst)
  const moved = new Map<string, string>()
  for (const { sourceId, destinationId = '' } of results)
    moved.set(sourceId, (await imap.read(destinationId)).subject)
  // Maps each former id to the subject found at its new place, which must be the subject it had
  // before.
  expect(moved).toEqual(former)
})
