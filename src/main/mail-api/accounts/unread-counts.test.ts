/*
 * Checks that unread counts follow the mailboxes and come with the times at which they were taken.
 * The first test relies on the backend alone, the second on an account to which this device
 * connects directly. Planned answers replace the backend's where a test needs odd values or a
 * failure.
 */
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { registerTerminalAuthFailure } from '../direct/auth-failure-gate.ts'
import { computedAtOf } from './unread-counts.ts'

const COUNTS = 'GET /api/vu-zodar/mailbox/folders/unread-counts'

test('counts follow the account, and their times are not read as an account', async () => {
  const { api, mail, backend } = await openMailApi()
  const { accountId } = mail.of('gmail')
  const before = (await api.getUnreadCounts())[accountId]?.INBOX ?? Number.NaN
  mail.of('gmail').deliver()
  const askedAtMs = Date.now()
  const counts = await api.getUnreadCounts()
  expect(counts[accountId]?.INBOX).toBe(before + 1)
  expect(computedAtOf(counts)[accountId]).toBeGreaterThanOrEqual(askedAtMs)

  // The older form, with accounts at the top: the text "12" becomes 12, while "n/a" and the
  // account `b`, which holds no folders, are dropped.
  backend.faults.plan(COUNTS, {
    answer: ok({ a: { INBOX: '12', SENT: 'n/a' }, b: 5, computed_at: { a: 1000 } }),
  })
  const bare = await api.getUnreadCounts()
  expect([bare, computedAtOf(bare)]).toEqual([{ a: { INBOX: 12 } }, { a: 1000 }])
  backend.faults.plan(COUNTS, { answer: json({ counts: {} }, 500) })
  await expect(api.getUnreadCounts()).rejects.toMatchObject({ code: 'HTTP_500' })
})

test('an account with a session on this device uses the device’s counts or none, never the backend’s', async () => {
  const { api, backend, accountId, connectOtherClient } = await openDirectMail()
  await (await connectOtherClient()).append('INBOX', 'Subject: Hello\r\n\r\nText')
  const answer = ok({ counts: { [accountId]: { INBOX: 99 } }, computed_at: { [accountId]: 1000 } })
  backend.faults.plan(COUNTS, { answer }, 2)
  expect(await api.getUnreadCounts()).toEqual({ [accountId]: { INBOX: 99 } })

  // Until this call the backend's 99 is returned. Afterwards the device has a session, and its own
  // count of 1 replaces that number.
  await api.listAccounts({ includeFolders: true })
  const askedAtMs = Date.now()
  const counts = await api.getUnreadCounts()
  expect(counts[accountId]?.INBOX).toBe(1)
  expect(computedAtOf(counts)[accountId]).toBeGreaterThanOrEqual(askedAtMs)
  backend.faults.plan(COUNTS, { answer: json({}, 503) })
  expect((await api.getUnreadCounts())[accountId]?.INBOX).toBe(1)

  // The blocked account is still active, so the backend's count is deleted, but the device cannot
  // supply another.
  registerTerminalAuthFailure(accountId, 'needs_reauth')
  backend.faults.plan(COUNTS, { answer })
  const blocked = await api.getUnreadCounts()
  expect([blocked, computedAtOf(blocked)]).toEqual([{}, {}])
})
