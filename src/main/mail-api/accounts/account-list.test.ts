/*
 * Tests how the account list is put together from the backend's answer and, for IMAP accounts that
 * the device serves itself, from the mail servers. The first tests use the local backend alone and
 * check parsing, caching and strict refusal of bad answers. The later ones open direct mail and
 * add either a second client, which changes the real mailbox, or a scripted server, whose replies
 * to single IMAP commands are set by the test. Such a server's account must be put into the
 * backend's store before listing, because the list begins there.
 */
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { endpointOf } from '#tests/support/mail-servers/mail-credentials.ts'
import { openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { scriptedImapServer } from '#tests/support/mail-servers/scripted-imap-server.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { openStore } from '#tests/support/open-mail-store.ts'
import { parseAccount } from '../wire/account.ts'

const LIST = 'GET /api/vu-zodar/mailbox/accounts'
const EVERYTHING = { includeFolders: true, includeGroups: true }

test('lists a Gmail, a degraded Outlook and an IMAP account', async () => {
  const { api, backend, mail } = await openMailApi()
  // Must be set before the request. The account then stays in the list, but without folders and
  // groups.
  backend.store.of(accountTroubles).set(mail.of('outlook').accountId, { degradedReason: 'provider_timeout' })
  const [gmail, outlook, imap] = await api.listAccounts(EVERYTHING)

  // The expected counts are computed from the backend's own messages, so the test survives changes
  // of the sample mail.
  const inbox = mail.of('gmail').messages.filter(message => message.folderIds.includes('INBOX'))
  expect(gmail?.sendAs?.map(identity => identity.source)).toEqual(['primary', 'alias'])
  expect(gmail?.folders?.primary?.[0]).toMatchObject({
    id: 'INBOX',
    totalCount: inbox.length,
    unreadCount: inbox.filter(message => message.unread).length,
  })
  expect(outlook).toMatchObject({
    providerDegraded: true,
    providerDegradedReason: 'provider_timeout',
    foldersUnavailable: true,
  })
  // Undefined and not an empty list, since an empty one would say that the account has no folders.
  expect([outlook?.folders, outlook?.groups]).toEqual([undefined, undefined])
  expect(imap?.folders?.more?.[0]).toMatchObject({ id: 'Clients', children: [{ name: 'Nordkai' }, {}] })

  const { stats } = await api.listAccountsWithMailboxStats()
  // The order is Gmail, Outlook, IMAP. The degraded account has to be "unknown", because taking
  // missing data for an empty mailbox would mislead callers.
  expect(Object.values(stats).map(({ state }) => state)).toEqual(['not_empty', 'unknown', 'not_empty'])
})

test('a group mailbox has posts, and is not a folder of the tree', async () => {
  const { api } = await openMailApi()
  const [, outlook] = await api.listAccounts(EVERYTHING)
  const [group] = outlook?.groups ?? []
  // Posts of a group are requested like mail of a folder, with the group's id behind a fixed
  // prefix.
  const folderId = `group-${group?.id}`
  const { emails } = await api.listEmails({
    accountId: outlook?.id ?? '',
    folderId,
    groupDisplayName: group?.displayName,
  })
  expect(emails.length).toBeGreaterThan(0)
  expect(flattenAccountFolders(outlook?.folders).map(({ id }) => id)).not.toContain(folderId)
})

test('an account returns from the cache as it was listed, except for counts that may be stale', async () => {
  const { api } = await openMailApi()
  const { mail } = openStore()
  const listed = await api.listAccounts(EVERYTHING)
  mail.setAccounts(listed)
  // What comes out of the cache passes the same parser again, so this also shows that the stored
  // form is still valid input for it.
  const cached = mail.getAccounts().map(parseAccount)
  for (const [
    index,
    { id, platform, sendAs, groups, senderName, isGlobalDefault, folders },
  ] of listed.entries()) {
    expect(cached[index]).toMatchObject({ id, platform, sendAs, senderName, isGlobalDefault })
    expect(cached[index]?.groups).toEqual(groups)
    // Both trees are flattened, so nested folders are compared as entries of their own and
    // `children` can be left out. The totals must be marked as not known, because they may have
    // changed since they were stored.
    expect(flattenAccountFolders(cached[index]?.folders)).toMatchObject(
      flattenAccountFolders(folders).map(({ children: _, ...folder }) => ({
        ...folder,
        totalCountKnown: false,
      })),
    )
  }
})

test('one bad entry, or an answer without explicit success, makes the whole list fail', async () => {
  const { api, backend } = await openMailApi()
  const good = { id: 'gmail-a@x.example', email: 'a@x.example', platform: 'gmail' }
  // In turn: no id, a blank address, an unknown platform, a platform that does not go with the
  // rest of the entry, and no record at all. Each is sent next to a good entry, which must not be
  // returned alone, because a shortened list would look as if an account had been removed.
  const badEntries = [
    { ...good, id: undefined },
    { ...good, email: ' ' },
    { ...good, platform: 'other' },
    { ...good, platform: 'imap' },
    null,
  ]
  // The last answer has a proper list but no status. Without an explicit 0 it does not count as
  // success.
  const invalid = [
    ...badEntries.map(bad => ok({ accounts: [good, bad] })),
    ok({ accounts: {} }),
    json({ accounts: [] }),
  ]
  for (const answer of invalid) {
    backend.faults.plan(LIST, { answer })
    // The answer's body is the message of the assertion, so a failure shows which case it was.
    await expect(api.listAccounts(), String(answer.body)).rejects.toMatchObject({
      code: 'account-response-invalid',
    })
  }
  // The body reports success, but the HTTP status is checked first and wins.
  backend.faults.plan(LIST, { answer: json({ status: 0, accounts: [] }, 404) })
  await expect(api.listAccounts()).rejects.toMatchObject({ code: 'HTTP_404', status: 404 })
  // The list is also accepted under `data` instead of `accounts`.
  backend.faults.plan(LIST, { answer: ok({ data: [good] }) })
  expect(await api.listAccounts()).toMatchObject([good])
})

test('folders of an IMAP account come from its server, or from the backend if the device does not serve it', async () => {
  const { api, backend, mail, accountId, connectOtherClient } = await openDirectMail()
  const other = await connectOtherClient()
  // Creates "Inbox" below "Projects". Its name must not make it a second inbox, so it is expected
  // among the user's own folders below.
  await other.mailboxCreate(['Projects', 'Inbox'])
  await other.append('INBOX', 'Subject: Hello\r\n\r\nText')

  const accounts = await api.listAccounts(EVERYTHING)
  // The first request says that this client serves IMAP itself. The second leaves that out and so
  // obtains the folders of the account that the device does not serve.
  expect(backend.requests.to(LIST).map(({ query }) => query.get('client_imap'))).toEqual(['true', null])
  const foldersOf = (id: string) => accounts.find(account => account.id === id)?.folders
  expect(foldersOf(mail.of('imap').accountId)?.primary).not.toHaveLength(0)
  expect(foldersOf(accountId)?.primary).toContainEqual(
    expect.objectContaining({ id: 'INBOX', unreadCount: 1, totalCount: 1 }),
  )
  expect(foldersOf(accountId)?.more).toMatchObject([
    { name: 'Inbox', parentId: 'Projects', wellKnownName: null, type: 'user' },
  ])
})

/** Each entry is a folder as LIST returns it. Newly created folders are added. */
const listScriptedFolders = async (folders: string[]) => {
  const { api, backend } = await openDirectMail()
  const server = await scriptedImapServer()
  // Given as a function, so each LIST is answered from the present state of `folders`, including
  // those created since.
  server.answer(/^LIST "" "?\*/, () => [...folders.map(folder => `* LIST ${folder}`), 'OK Done'])
  server.answer(/^CREATE/, ({ text }) => {
    // For "CREATE Drafts" the second word is the name, and the entry becomes `() "/" Drafts`. This
    // changes the caller's array, so each test should pass its own.
    folders.push(`() "/" ${text.split(' ')[1]}`)
    return ['OK Done']
  })
  server.answer(/^SUBSCRIBE/, ['OK Done'])
  const endpoint = endpointOf(server, 'implicit')
  const login = { address: 'ann@mail.test', username: 'ann', password: 'any' }
  // Puts the account into the backend directly, with the scripted server as its endpoint for both
  // protocols.
  const { accountId } = backend.store.of(imapAccounts).put({ ...login, imap: endpoint, smtp: endpoint })
  return (await api.listAccounts(EVERYTHING)).find(({ id }) => id === accountId)?.folders
}

test('if two IMAP folders claim to be the trash, the second is listed as the user’s own', async () => {
  // Both carry the \Trash flag. The first in the server's order gets the role, so "Bin" is the
  // trash and "Old" an ordinary folder.
  const trashes = ['(\\Trash) "/" Bin', '(\\Trash) "/" Old']
  // Drafts and Sent have no flag and are recognised by name. "Shared" cannot be selected and is
  // missing from the expected result, where the length of a list counts.
  const others = ['() "/" INBOX', '() "/" Drafts', '() "/" Sent', '(\\Noselect) "/" Shared']
  expect(await listScriptedFolders([...trashes, ...others])).toMatchObject({
    primary: [
      { id: 'Bin', wellKnownName: 'deleteditems' },
      { id: 'INBOX' },
      { id: 'Drafts' },
      { id: 'Sent' },
    ],
    more: [{ id: 'Old', wellKnownName: null, type: 'user' }],
  })
})

test('an IMAP account with only an inbox gets folders for drafts, sent and deleted mail', async () => {
  // The three missing folders are created on the server and then appear with their roles.
  expect(await listScriptedFolders(['() "/" INBOX'])).toMatchObject({
    primary: [
      { id: 'INBOX' },
      { id: 'Drafts', wellKnownName: 'drafts' },
      { id: 'Sent', wellKnownName: 'sentitems' },
      { id: 'Trash', wellKnownName: 'deleteditems' },
    ],
    more: [],
  })
})

test('a slow mail server does not delay other accounts', async () => {
  const { api, backend, mail, accountId } = await openDirectMail()
  mail.disconnect(mail.of('imap').accountId)
  const connect = async (address: string) => {
    const server = await scriptedImapServer()
    // The first list leaves each account with a session but without known folders.
    server.answer(/^LIST "" "?\*/, ['NO Later'])
    // Every STATUS gets this reply whatever folder was asked for, so each account has 2 unread
    // messages in INBOX.
    server.answer(/^STATUS/, ['* STATUS INBOX (MESSAGES 5 UNSEEN 2 UIDVALIDITY 1)', 'OK Done'])
    const endpoint = endpointOf(server, 'implicit')
    const login = { address, username: address, password: 'any', imap: endpoint, smtp: endpoint }
    return { server, id: backend.store.of(imapAccounts).put(login).accountId }
  }
  const [slow, quick] = [await connect('slow@mail.test'), await connect('quick@mail.test')]
  await api.listAccounts(EVERYTHING)

  const FOLDERS = ['INBOX', 'Drafts', 'Sent', 'Trash'].map(name => `* LIST () "/" ${name}`)
  // The slow server answers LIST only after the quick one has been asked. If accounts were handled
  // one after the other, the slow one would wait for a request that is never sent, and the test
  // would time out.
  const letSlowWaitForQuick = () => {
    const { promise: quickWasAsked, resolve } = Promise.withResolvers<void>()
    slow.server.answer(/^LIST "" "?\*/, () => quickWasAsked.then(() => [...FOLDERS, 'OK Done']))
    quick.server.answer(/^LIST "" "?\*/, () => {
      resolve()
      return [...FOLDERS, 'OK Done']
    })
  }
  letSlowWaitForQuick()
  expect(await api.getUnreadCounts()).toMatchObject({ [slow.id]: { INBOX: 2 }, [quick.id]: { INBOX: 2 } })
  // Prepared again because the promise of the first round is already resolved and would no longer
  // hold the slow server back.
  letSlowWaitForQuick()
  const accounts = await api.listAccounts({ ...EVERYTHING, renewFolders: true })
  // The slow account finishes later but keeps its place before the quick one, so the order does
  // not depend on the speed of servers.
  expect(accounts.map(({ id }) => id).slice(-3)).toEqual([accountId, slow.id, quick.id])
  expect(accounts.filter(({ foldersUnavailable }) => foldersUnavailable)).toEqual([])
})

test('an IMAP server that refuses the login only affects the folders of its account', async () => {
  const { api, mail, backend, rotateLogin } = await openDirectMail()
  // Leaves the directly served account as the only IMAP one, so it is third in the list.
  mail.disconnect(mail.of('imap').accountId)
  rotateLogin('wrong')
  const [gmail, , imap] = await api.listAccounts(EVERYTHING)
  expect(gmail?.folders?.primary).not.toHaveLength(0)
  // The account itself stays listed and tells the user's next step through needsReauth, while
  // `folders` is absent altogether.
  expect(imap).toMatchObject({ foldersUnavailable: true, needsReauth: true })
  expect(imap).not.toHaveProperty('folders')
  // A refused login does not lead to a second request for the backend's view of the folders,
  // unlike an account that the device does not serve.
  expect(backend.requests.to(LIST)).toHaveLength(1)
})
