/*
 * Runs the sweep of expired mail and the clearing of the cache against a store opened anew for
 * each test, then checks which rows are left. `put` writes a message that expires exactly at the
 * cutoff, so a test adds only what should spare it. `ids` reads by rowid, so survivors come out in
 * the order they were put, and expected lists must keep that order.
 */
import { beforeEach, expect, test } from 'vitest'
import { type OpenedStore, openStore, queuedChange } from '#tests/support/open-mail-store.ts'
import { inTransaction } from '../../transaction.ts'
import { _putEmail } from '../messages/row-write.ts'

const NOW = '2026-01-01T00:00:00.000Z'

let opened: OpenedStore

beforeEach(() => {
  opened = openStore()
})

const put = (id: string, more: object = {}) =>
  inTransaction(opened.store.connection, () =>
    _putEmail(
      opened.store,
      { id, accountId: 'gmail-a', threadId: id, textBody: 'lamp', expiresAt: NOW, ...more },
      ['INBOX'],
    ),
  )

const ids = () => opened.values('SELECT id FROM emails ORDER BY rowid')

test('deletes expired mail with everything that belongs to it, some messages at a time', () => {
  for (const id of ['m1', 'm2', 'm3']) put(id)
  put('fresh', { expiresAt: '2026-01-01T00:00:00.001Z' })
  expect(opened.mail.countUnreadInFolder('gmail-a', 'INBOX')).toBe(0)
  const sweep = () => opened.mail.deleteExpiredEmails(NOW, 2)
  expect([sweep(), sweep(), sweep()]).toEqual([
    { deleted: 2, more: true },
    { deleted: 1, more: false },
    { deleted: 0, more: false },
  ])
  // With a limit of 0 the deleted count equals the limit, so `more` also requires that something
  // was deleted. Otherwise a caller that repeats while `more` is true would never stop.
  expect(opened.mail.deleteExpiredEmails(NOW, 0).more).toBe(false)
  for (const table of ['email_bodies', 'email_folders', `email_fts('lamp')`]) {
    expect([table, opened.values(`SELECT email_id FROM ${table}`)]).toEqual([table, ['fresh']])
  }
})

test('keeps expired mail that the user works on or has snoozed, or that only this device has', async () => {
  const { mail, store, insert } = opened
  for (const state of ['editing', 'sending', 'send_failed', 'discarded']) {
    put(state)
    store.connection.prepare('UPDATE emails SET draft_state = ? WHERE id = ?').run(state, state)
  }
  put('pending')
  mail.setPendingDraft('pending', 'gmail-a', {})
  for (const status of ['queued', 'running', 'confirmed', 'dead']) {
    put(status)
    insert('op_queue', queuedChange('star', {}, { email_id: status, status }))
  }
  // Both rows belong to one IMAP account, yet only `local` stays, so the account alone does not
  // spare a message.
  put('local', { accountId: 'imap-a' })
  put('imap:1', { accountId: 'imap-a' })
  const cachedAt = '2025-06-01T00:00:05.000Z'
  put('dated ahead', { date: '2026-06-01T00:00:00Z', cachedAt })
  // 09:00 in Tokyo is 00:00:00 UTC, five seconds before `cachedAt`, so this one goes. Compared as
  // text, "09:00" would come after "00:00:05" and wrongly keep it.
  put('from Tokyo', { date: '2025-06-01T09:00:00+09:00', cachedAt })
  // Each entry gives the account of the snooze and the platform of the message, which itself is
  // always in `gmail-a`. `foreign` goes because the accounts differ; `outlook` stays despite that,
  // whatever the case of its platform.
  const snoozed = { own: ['gmail-a', 'gmail'], foreign: ['b', 'gmail'], outlook: ['b', 'Outlook'] } as const
  for (const [id, [account_id, platform]] of Object.entries(snoozed)) {
    put(id, { platform })
    insert('thread_snooze', { account_id, thread_id: id, state: 'resurfaced', updated_at: 1 })
  }
  const safe = [
    'editing',
    'sending',
    'send_failed',
    'discarded',
    'pending',
    'queued',
    'running',
    'confirmed',
    'local',
    'dated ahead',
  ]
  mail.deleteExpiredEmails(NOW)
  expect(ids()).toEqual([...safe, 'own', 'outlook'])

  // Switching snoozing off must not outlast a reopening: `own` stays until it is switched off
  // again in the open store.
  await mail.setSnoozeEnabled(false)
  mail.close()
  mail.open()
  mail.deleteExpiredEmails(NOW)
  expect(ids()).toContain('own')
  await mail.setSnoozeEnabled(false)
  mail.deleteExpiredEmails(NOW)
  expect(ids()).toEqual(safe)
})

test('clearing empties the cache, but not what waits for the server', () => {
  const { mail, values } = opened
  put('m1', { from: 'bob@post.example' })
  mail.setAccount({ id: 'gmail-a', email: 'ada@post.example' })
  mail.setPendingDraft('m1', 'gmail-a', {})
  expect(mail.getStorageEstimate()).toMatchObject({ emailCount: 1, quota: 524_288_000 })
  expect(mail.getDetailedStorageStats()).toMatchObject({
    total: 1,
    withBody: 1,
    accounts: [{ accountId: 'gmail-a', email: 'ada@post.example', provider: 'gmail', count: 1, withBody: 1 }],
  })
  expect(mail.getDetailedStorageStats().estimatedSize).toBeGreaterThan(4_000)
  expect(mail.debugGetFolderIds()).toEqual({ 'gmail-a': ['INBOX'] })

  mail.clearAll()
  expect([ids(), values('SELECT email_id FROM email_folders'), mail.hasAccounts()]).toEqual([[], [], false])
  expect(values(`SELECT email_id FROM email_fts('lamp')`)).toEqual([])
  expect(mail.listPendingDrafts('gmail-a')).toHaveLength(1)
  mail.close()
  mail.clearAll()
  expect(opened.logLines.at(-1)).toContain('not open')
})
