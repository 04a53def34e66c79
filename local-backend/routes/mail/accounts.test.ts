/*
 * Tests the account routes through the API service and with bare requests: what outlives a killed
 * backend, what happens to a password that cannot be decrypted, what a second user is refused, and
 * how a shared mailbox follows its owner's. Tests of stored state prepare the data folder first
 * and close it before a backend opens it.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createEmailApiService } from '#main/mail-api/email-api-service.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { runBackendProcess } from '#tests/support/app/backend-process.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { testKeychain } from '#tests/support/test-keychain.ts'
import { accountTroubles, removeAccount } from '../../mail/accounts.ts'
import { imapAccounts } from '../../mail/imap/imap-accounts.ts'
import { connectMailbox } from '../../oauth/consents.ts'
import { startLocalBackend } from '../../server.ts'
import { sessions } from '../../sessions.ts'
import { Users } from '../../users.ts'

test('"Your own mail" begins empty, and keeps signatures, templates and order when the backend is killed', async () => {
  const dataFolder = temporaryFolder()
  const users = new Users({ dataFolder })
  const sessionId = users.own?.of(sessions).open() ?? null
  users.close()
  const start = async () => {
    const { origin, kill } = await runBackendProcess(dataFolder)
    const environment = { getURL: (path: string) => origin + path }
    const auth = { getSessionId: () => sessionId }
    return { kill, api: createEmailApiService({ auth, environment, keychain: testKeychain }) }
  }

  const first = await start()
  expect(await first.api.listAccounts()).toEqual([])
  // An address at googlemail.com must lead to Gmail's servers.
  expect(await first.api.discoverImapSmtpSettings('me@googlemail.com')).toMatchObject({
    imap: { host: 'imap.gmail.com', port: 993 },
    smtp: { host: 'smtp.gmail.com', port: 465 },
  })
  const signatures = await first.api.createSignature({ name: 'Mine', content: 'Me', isDefault: true })
  const templates = await first.api.createMailTemplate({ name: 'Mine' })
  expect([signatures.signatures.length, templates.templates.length]).toEqual([1, 1])
  // Neither account is connected. The order is kept as given, and the ids are not checked against
  // the account list.
  await first.api.reorderAccounts(['imap-b@x.example', 'imap-a@x.example'])
  await first.kill()

  // A fresh process on the same folder, so whatever it returns was written to disk before the
  // kill.
  const { api } = await start()
  expect(await api.listSignatures()).toEqual(signatures)
  expect(await api.listMailTemplates()).toEqual(templates)
  expect(await api.getAccountOrder()).toEqual(['imap-b@x.example', 'imap-a@x.example'])
})

test('a stored password that can no longer be read makes the first account list after a start ask for it', async () => {
  const dataFolder = temporaryFolder()
  const server = { host: 'mail.example', port: 993, tls: 'implicit' } as const
  const login = {
    address: 'ann@mail.example',
    username: 'ann',
    password: 'secret',
    imap: server,
    smtp: server,
  }
  // A key that is ready immediately, with which the password is stored.
  const key = { ...testKeychain, isAwaited: () => false, close: () => {} }
  const users = new Users({ dataFolder, openPasswordKey: () => key })
  users.own?.of(imapAccounts).put(login)
  users.close()

  let isThere = false
  // Stands for a keychain that opens late and holds a different key: for 100 ms it is awaited and
  // unavailable, afterwards every decryption throws.
  const ofAnotherKeychain = () => ({
    ...key,
    ready: pause(100).then(() => {
      isThere = true
    }),
    isAvailable: () => isThere,
    isAwaited: () => !isThere,
    decrypt: () => {
      throw new Error('another key')
    },
  })
  const backend = await startLocalBackend({ port: 0, dataFolder, openPasswordKey: ofAnotherKeychain })
  afterUse(backend.close)
  const sessionId = backend.users.own?.of(sessions).open() ?? null
  const environment = { getURL: (path: string) => backend.origins.default + path }
  const auth = { getSessionId: () => sessionId }
  const api = createEmailApiService({ auth, environment, keychain: testKeychain })
  // Asked right after the start, while the keychain is still awaited. The very first list must
  // wait for it, otherwise the account would not yet be known to need a new password.
  expect(await api.listAccounts()).toMatchObject([{ email: login.address, needsReauth: true }])
})

test('ids that lead out of the folder, bodies of another shape and another user’s data are refused', async () => {
  const { api, backend, mail } = await openMailApi()
  // The signature and template belong to the first user; the requests below carry the stranger's
  // cookie.
  const [signature] = (await api.listSignatures()).signatures
  const [template] = (await api.listMailTemplates()).templates
  const stranger = backend.users.add({ name: 'Ann Lee', email: 'ann@firm.example' })
  const cookie = `session_id=${stranger.of(sessions).open()}`
  const { owner } = mail.of('gmail')
  const imapAccount = `mailbox/imap-smtp/accounts/${mail.of('imap').accountId}`
  // Paths that climb out of a folder and ids of the first user must give 404, and bodies of the
  // wrong shape 400. The large template has the right shape and fails by its size: `é` takes two
  // bytes in UTF-8, so 140,000 of them make 280,000 bytes.
  const cases: readonly [method: string, path: string, body: unknown, status: number][] = [
    ['DELETE', 'settings/signatures/..%2F..%2Fstore.sqlite', undefined, 404],
    ['PUT', 'settings/mail-templates/..%2Fsignatures', {}, 404],
    ['DELETE', 'mailbox/imap-smtp/accounts/..%2F..', undefined, 404],
    ['POST', 'settings/signatures', { name: 5 }, 400],
    ['POST', 'settings/mail-templates', { name: 'Large', subject: '', body_html: 'é'.repeat(140_000) }, 400],
    ['PUT', 'settings/accounts/order', { account_order: 'first' }, 400],
    ['POST', 'mailbox/imap-smtp/accounts', [], 400],
    ['DELETE', `settings/signatures/${signature?.id}`, undefined, 404],
    ['PUT', 'settings/signatures/account-defaults', { account_defaults: { a: signature?.id } }, 404],
    ['DELETE', `settings/mail-templates/${template?.id}`, undefined, 404],
    ['DELETE', `mailbox/accounts/${owner.address}?platform=gmail`, undefined, 404],
    ['POST', `${imapAccount}/verify`, {}, 404],
    ['DELETE', imapAccount, undefined, 404],
  ]
  for (const [method, path, body, status] of cases) {
    const address = `${backend.origins.default}/api/vu-zodar/${path}`
    // `JSON.stringify(undefined)` is `undefined`, so those cases send no body.
    const answer = await fetch(address, { method, headers: { cookie }, body: JSON.stringify(body) })
    // Method and path are compared too, only so that a failure shows which case it was.
    expect([method, path, answer.status]).toEqual([method, path, status])
  }
})

test('a shared mailbox needs a sign-in, disappears and returns together with the one through which it is reached', async () => {
  const { api, backend, mail } = await openMailApi({ messagesPerMailbox: 5, hasSharedMailbox: true })
  const { accountId, owner } = mail.of('outlook')
  // Reads the list anew each time, because the shared mailbox is expected to come and go.
  const readShared = async () => (await api.listAccounts()).find(({ isShared }) => isShared)
  expect(await readShared()).toMatchObject({ sharedOwnerEmail: owner.address, needsReauth: false })
  // The trouble is recorded for the owner's account only, yet the shared mailbox must report it as
  // well.
  backend.store.of(accountTroubles).set(accountId, { needsReauth: true })
  expect(await readShared()).toMatchObject({ needsReauth: true })
  removeAccount(backend.store, accountId)
  expect(await readShared()).toBeUndefined()
  // Connecting the owner again also clears the earlier trouble: the shared mailbox returns without
  // asking for a sign-in.
  connectMailbox(backend.store, 'microsoft', owner.address)
  expect(await readShared()).toMatchObject({ needsReauth: false })
})
