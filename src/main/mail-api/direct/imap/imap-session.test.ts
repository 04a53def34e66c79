/*
 * Runs a session first against a real IMAP server, where a second client can change things behind
 * its back, and then against a scripted one, whose answers a test sets by a pattern and whose
 * received commands it can count. The commands are the evidence for what the session keeps in
 * memory: a LIST that is missing or repeated shows when the list of folders was reused. The later
 * tests turn to names, ids, offline mode and the end of connections. Answers must be scripted
 * before the operation that needs them.
 */
import { expect, test } from 'vitest'
import { forceOffline } from '#main/foundation/offline-switch.ts'
import { setMainLocale } from '#main/foundation/translations.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openImap, openScriptedImap, plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { messageRef } from '../message-ref.ts'
import type { NativeImap } from '../native-imap.ts'
import { folderRoleOwners } from './folder-roles.ts'

const pathsOf = async (imap: NativeImap) => (await imap.folders()).map(({ path }) => path)

test.each(['implicit', 'starttls'] as const)('folders come with roles and counts, over %s', async tls => {
  const { imap, deliver } = await openImap({}, tls)
  await deliver(plainMessage('New'))
  await deliver(plainMessage('Read'), { flags: ['\\Seen'] })
  const folders = await imap.folders()
  // Two messages were delivered and one of them carries \Seen, which leaves one unseen of two.
  expect(folders.find(({ path }) => path === 'INBOX')?.status).toEqual({ unseen: 1, messages: 2 })
  expect(Object.fromEntries(folderRoleOwners(folders))).toEqual({
    INBOX: 'inbox',
    Sent: 'sent',
    Drafts: 'drafts',
    Trash: 'trash',
    Junk: 'junk',
    Archive: 'archive',
  })
})

test("folders keep the server's order, which decides between two names for a role", async () => {
  const { imap, server, sent } = await openScriptedImap()
  // Both "Trash" and "Deleted Items" can name the trash. "Trash" comes first in the server's list
  // and therefore wins.
  const paths = ['Trash', 'Work', 'INBOX', 'Deleted Items']
  server.answer(/^LIST "" "?\*/, () => [...paths.map(path => `* LIST () "/" "${path}"`), 'OK Done'])
  expect(await pathsOf(imap)).toEqual(paths)
  expect(await imap.destination('trash')).toBe('Trash')

  await imap.markFolderRead('INBOX')
  expect(await pathsOf(imap)).toEqual(paths)
  expect(sent(/^LIST "" "?\*/)).toHaveLength(3)

  // The scripted answer reads this array at every LIST, so the next one begins with Zoo. Without
  // the change on the following line, the session would go on returning its kept list.
  paths.unshift('Zoo')
  await imap.markFolderRead('INBOX')
  expect(await pathsOf(imap)).toEqual(paths)
})

test('the list of folders is kept until something is changed here, even by a change that fails', async () => {
  const { imap, other } = await openImap()
  await imap.folders()
  await other.mailboxCreate('Elsewhere')
  // The other client's new folder is invisible here, since the session answers from the list it
  // read before.
  expect(await pathsOf(imap)).not.toContain('Elsewhere')
  await expect(imap.markFolderRead('Missing')).rejects.toThrow()
  expect(await pathsOf(imap)).toContain('Elsewhere')
})

test('a list that was being read during a change is not kept', async () => {
  const { imap, server, sent } = await openScriptedImap()
  // The two promises fix the order of events: `asked` tells that LIST has reached the server, and
  // `release` holds back its answer until the change is done.
  const [asked, release] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  server.answer(/^LIST "" "?\*/, async () => {
    asked.resolve()
    await release.promise
    return ['* LIST () "/" INBOX', 'OK Done']
  })
  const overtaken = pathsOf(imap)
  await asked.promise
  await imap.markFolderRead('INBOX')
  release.resolve()
  expect(await overtaken).toEqual(['INBOX'])
  await imap.folders()
  await imap.folders()
  // The overtaken list still goes to its caller, but the next call sends a second LIST. The call
  // after that uses the kept result, hence two and not three.
  expect(sent(/^LIST "" "?\*/)).toHaveLength(2)
})

test('names with quotes and other scripts create working folders, and a line break creates no second command', async () => {
  const { imap, deliver } = await openImap()
  // Quotes and backslashes need escaping, other scripts need an encoding, and {3} looks like the
  // announcement of an IMAP literal.
  for (const name of ['Say "hi" \\ (now)', 'Büro & 日本語', '{3}']) {
    const folder = await imap.createFolder(name, 'Archive')
    expect(folder).toBe(`Archive/${name}`)
    const id = await deliver(plainMessage(name), { folder })
    expect(await imap.resolveFolder(id)).toBe(folder)
    expect((await imap.list({ folderId: folder })).emails).toMatchObject([{ id }])
  }
  // IMAP commands end at a line break, so a server would read the rest of this name as a command
  // of its own, with the tag Z1.
  const smuggled = 'x\r\nZ1 CREATE Smuggled'
  await expect(imap.createFolder(smuggled)).rejects.toThrow()
  await expect(imap.list({ folderId: smuggled })).rejects.toThrow()
  expect((await pathsOf(imap)).filter(path => path.includes('Smuggled'))).toEqual([])
})

test('a missing role folder is created, and found under its actual path', async () => {
  const { imap, server, sent } = await openScriptedImap({}, ['NAMESPACE'])
  // The server keeps personal folders below the prefix "INBOX." and separates levels with a dot,
  // so a new Archive has to become INBOX.Archive.
  server.answer(/^NAMESPACE/, ['* NAMESPACE (("INBOX." ".")) NIL NIL', 'OK Done'])
  server.answer(/^LIST/, ['* LIST () "." INBOX', '* LIST () "." INBOX.Papierkorb', 'OK Done'])
  server.answer(/^(CREATE|SUBSCRIBE)/, ['OK Done'])
  expect(await imap.destination('inbox')).toBe('INBOX')
  // INBOX has a name fixed by the protocol, so its destination is known without asking the server.
  expect(server.commands).toEqual([])
  expect(await imap.destination('trash')).toBe('INBOX.Papierkorb')
  expect(await imap.destination('archive')).toBe('INBOX.Archive')
  expect(await imap.createFolder('Old', 'INBOX.Papierkorb')).toBe('INBOX.Papierkorb.Old')
  await expect(imap.destination('outbox')).rejects.toMatchObject({ code: 'invalid_request' })
  // This name would create a folder inside another one.
  setMainLocale('de-DE')
  for (const parent of [undefined, 'INBOX.Papierkorb'])
    await expect(imap.createFolder('St. Gallen', parent)).rejects.toThrow('darf kein „.“ enthalten')
  // Papierkorb was recognised as the trash and not created again, and the refused names never
  // reached the server.
  expect(sent(/^CREATE/)).toEqual(['CREATE INBOX.Archive', 'CREATE INBOX.Papierkorb.Old'])
})

test('an id is refused if its folder is missing, or is not the one the caller names', async () => {
  const { imap, credentials, ref } = await openScriptedImap()
  const lost = messageRef(credentials.account_id, 'Renamed', 1, 1)
  await expect(imap.resolveFolder(lost)).rejects.toMatchObject({ code: 'history_expired' })
  // The id itself is valid and its folder exists, but the caller expects it in Sent.
  await expect(imap.resolveFolder(ref(1), 'Sent')).rejects.toThrow('belongs to another mailbox or folder')
})

test('nothing is sent in offline mode, not even by an operation that was already waiting', async () => {
  const { imap, server, sent } = await openScriptedImap()
  // The switch is shared by the whole process and would otherwise stay on for later tests.
  afterUse(() => forceOffline(false))
  // Going offline during the login catches the first list while it waits for its connection. The
  // second list starts when the switch is already on.
  server.answer(/^LOGIN/, () => {
    forceOffline(true)
    return ['OK Done']
  })
  await expect(imap.list({})).rejects.toMatchObject({ code: 'ENETDOWN' })
  await expect(imap.list({})).rejects.toMatchObject({ code: 'ENETDOWN' })
  expect(sent(/^EXAMINE/)).toEqual([])
})

test('a connection on which the server has an internal error is replaced', async () => {
  const { imap, server } = await openScriptedImap()
  const sockets = new Set<object>()
  // The set counts the connections that have tried to open a folder. While there is one, the
  // answer is an error, so the second list can succeed only over a new socket.
  server.answer(/^EXAMINE/, (_, socket) =>
    sockets.add(socket).size === 1
      ? ['NO [SERVERBUG] Internal error occurred']
      : ['* 0 EXISTS', '* OK [UIDVALIDITY 1] Fine', 'OK Done'],
  )
  await expect(imap.list({})).rejects.toThrow()
  expect(await imap.list({})).toMatchObject({ total: 0 })
})

test('a closed session has ended its connections, and returns nothing from memory', async () => {
  const { imap, server } = await openScriptedImap()
  await imap.folders()
  imap.close()
  // The list of folders was read before closing, so an answer from memory would have been
  // possible.
  await expect(imap.folders()).rejects.toMatchObject({ code: 'closed' })
  // The server notices the end of a connection a little later, hence the polling.
  await expect.poll(server.openConnections).toBe(0)
})
