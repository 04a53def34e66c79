/*
 * Removes accounts through the whole mail API and checks what remains: the list, the order, access
 * to the mail, and this device's own connection. One test takes a Gmail account, the other an IMAP
 * account that the device also serves itself, where the local cleanup must wait for the backend's
 * confirmation.
 */
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'

const REMOVE_IMAP = 'DELETE /api/vu-zodar/mailbox/imap-smtp/accounts/{id}'

test('a removed account leaves the list and the order, and its mail is no longer available', async () => {
  const { api, mail, backend } = await openMailApi()
  const { accountId, owner } = mail.of('gmail')
  const removal = { email: owner.address, platform: 'gmail' }
  await api.reorderAccounts([accountId])
  // An empty object confirms nothing, so the call rejects. The retry gets the backend's own answer
  // and removes the account.
  backend.faults.plan('DELETE /api/vu-zodar/mailbox/accounts/{address}', { answer: json({}) })
  await expect(api.removeAccount(removal)).rejects.toMatchObject({ code: 'account-response-invalid' })
  await api.removeAccount(removal)
  expect((await api.listAccounts()).map(({ platform }) => platform)).toEqual(['outlook', 'imap'])
  expect(await api.getAccountOrder()).toEqual([])
  await expect(api.listEmails({ accountId })).rejects.toMatchObject({ code: 'account_not_connected' })
  await expect(api.removeAccount(removal)).rejects.toMatchObject({ code: 'HTTP_404', status: 404 })
})

test('the device drops an IMAP account only when the backend confirms, and never one that was connected again', async () => {
  const { api, backend, accountId, account } = await openDirectMail()
  // The space and the capitals show that the account id derived from the address does not depend
  // on how it was typed.
  const removal = { email: ` ${account.address.toUpperCase()}`, platform: 'imap' }
  const stored = backend.store.of(imapAccounts).find(accountId)
  if (!stored) throw new Error('The account is not connected')
  await api.listEmails({ accountId, folderId: 'INBOX' })

  backend.faults.plan(REMOVE_IMAP, { answer: ok({ removed: false }) })
  await expect(api.removeAccount(removal)).rejects.toMatchObject({ code: 'account-response-invalid' })
  expect(api.usesNativeMail(accountId)).toBe(true)

  // Captured before the removal but not passed to it: `removeAccount` prepares a cleanup of its
  // own, so this one is still pending when the account is connected again.
  const lateCleanup = api.prepareAccountRemovalCleanup(removal)
  await api.removeAccount(removal)
  expect(api.usesNativeMail(accountId)).toBe(false)
  expect(backend.store.of(imapAccounts).all()).toEqual([])

  const { address: email, username, imap, smtp } = stored
  const { password } = account
  await api.connectImapSmtpAccount({ profile: 'custom', email, username, password, custom: { imap, smtp } })
  await api.listEmails({ accountId, folderId: 'INBOX' })
  await lateCleanup()
  expect(api.usesNativeMail(accountId)).toBe(true)
})
