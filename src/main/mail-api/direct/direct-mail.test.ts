// Tests the client of the mail API with real parts behind it: the local backend, the runtime and Dovecot.

import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { CLIENT_CREDENTIALS, openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { NativeMailRuntime } from './runtime/mail-runtime.ts'

const MESSAGE = 'From: ada@mail.test\r\nSubject: Hello\r\n\r\nHow are you?\r\n'

const filesIn = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => readFileSync(join(entry.parentPath, entry.name), 'latin1'))

test.each(['implicit', 'starttls'] as const)(
  'with %s TLS, mail comes from the server, and the backend only provides the login',
  async tls => {
    const readLog = captureLog()
    const { api, accountId, account, backend, userDataFolder, connectOtherClient } = await openDirectMail({
      tls,
    })
    await (await connectOtherClient()).append('INBOX', MESSAGE)
    const { emails } = await api.listEmails({ accountId, folderId: 'INBOX' })
    expect(emails).toMatchObject([{ subject: 'Hello' }])
    expect(api.usesNativeMail(accountId)).toBe(true)
    expect(backend.requests.all).toEqual([backend.requests.to(CLIENT_CREDENTIALS)[0]])

    expect(filesIn(userDataFolder)).toEqual([expect.not.stringContaining(account.password)])
    const log = await readLog()
    expect(log).toContain('Op complete op:list')
    expect(log).not.toContain(account.password)
    expect(log).not.toContain(account.address)
    await api.logoutNativeMail()
    expect(filesIn(userDataFolder)).toEqual([])
  },
)

test('the change feed and the check for absent mail report the changes of another client', async () => {
  const { api, accountId, connectOtherClient } = await openDirectMail()
  const other = await connectOtherClient()
  await other.append('INBOX', MESSAGE)
  const { emails, syncToken } = await api.listEmails({ accountId, folderId: 'INBOX' })
  const oldIds = emails.map(({ id }) => id)
  await other.append('INBOX', MESSAGE)
  await other.mailboxOpen('INBOX')
  await other.messageDelete('1', { uid: true })

  const feed = { accountId, historyId: syncToken ?? '' }
  const { added, deleted } = await api.fetchChanges(feed)
  expect({ added, deleted }).toMatchObject({ added: [{ subject: 'Hello' }], deleted: oldIds })
  const ids = [...added, ...emails].map(({ id }) => id)
  expect(await api.confirmAbsentFromFolder(accountId, 'INBOX', ids)).toEqual(oldIds)
  await expect(api.fetchChanges({ ...feed, folderId: 'Sent' })).rejects.toMatchObject({ httpStatus: 409 })
})

test('the login changes during 50 running operations: none fails, and no session has more than 4 connections', async () => {
  const readLog = captureLog()
  let nowMs = 0
  const { api, accountId, rotateLogin, connectOtherClient } = await openDirectMail({
    createRuntime: start => new NativeMailRuntime(start, { now: () => nowMs }),
  })
  await (await connectOtherClient()).append('INBOX', MESSAGE)
  const list = () => api.listEmails({ accountId, folderId: 'INBOX' })
  await list()

  let isRotated = false
  const listUntilRotated = async () => {
    do expect((await list()).emails).toHaveLength(1)
    while (!isRotated)
  }
  const operations = Promise.all(Array.from({ length: 50 }, listUntilRotated))
  const waitForLogins = (pattern: RegExp, count: number) =>
    Promise.race([operations, expect.poll(async () => (await readLog()).match(pattern)).toHaveLength(count)])
  await waitForLogins(/Connected /g, 4)
  rotateLogin()
  nowMs = 60_000
  await waitForLogins(/Connected .* pool_live:0/g, 2)
  isRotated = true
  await operations
  expect(await readLog()).not.toMatch(/pool_live:[5-9]|outcome:error/)
})

test('while the backend is down, the stored login is used at the next start', async () => {
  const { api, accountId, backend, userDataFolder } = await openDirectMail()
  await api.listEmails({ accountId })
  await backend.close()
  api.startNativeMail(backend.store.user.id, userDataFolder)
  expect(await api.listEmails({ accountId })).toMatchObject({ emails: [], total: 0 })
})

test('a sample account stays with the backend, and a removed one is reported and leaves no login', async () => {
  const { api, mail, accountId, backend, userDataFolder } = await openDirectMail()
  const onRefused = vi.fn()
  api.setNeedsReauthHandler(onRefused)
  const sample = mail.of('imap').accountId
  expect((await api.listEmails({ accountId: sample, limit: 3 })).emails).toHaveLength(3)
  expect(api.usesNativeMail(sample)).toBe(false)

  await api.listEmails({ accountId })
  backend.store.of(imapAccounts).remove(accountId)
  api.suspendNativeAccount(accountId)
  await expect(api.listEmails({ accountId })).rejects.toMatchObject({ code: 'account_removed' })
  expect(onRefused.mock.calls).toEqual([[accountId, 'account_removed']])
  expect(filesIn(userDataFolder)).toEqual([])
})

test('the backend finds the unsubscribe link on the server, and leaves opening it to the user', async () => {
  const { api, accountId, account, connectOtherClient } = await openDirectMail()
  const other = await connectOtherClient()
  const links = 'List-Unsubscribe: <mailto:stop@news.test>,\r\n <https://news.test/stop?id=1>\r\n'
  for (const message of [MESSAGE, links + MESSAGE]) await other.append('Trash', message)
  const { emails } = await api.listEmails({ accountId, folderId: 'Trash' })
  const unsubscribe = (at: number) =>
    api.unsubscribe({ accountId, accountEmail: account.address, emailId: emails[at]?.id ?? '' })
  expect(await unsubscribe(0)).toEqual({ methodUsed: 'open_in_browser', url: 'https://news.test/stop?id=1' })
  await expect(unsubscribe(1)).rejects.toMatchObject({ code: 'no_unsubscribe_link' })
})
