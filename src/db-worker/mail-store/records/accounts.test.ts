/*
 * Tests how accounts are stored, read back, listed and removed, on a new store for each test. The
 * first tests follow a record through setAccount or setAccounts to getAccounts, including
 * incomplete and damaged values. The later ones remove an account and check two sides: what
 * belonged to it alone is gone, while mail shared with other accounts, snoozes, failed sends and
 * unsaved drafts are kept.
 */
import { beforeEach, expect, test } from 'vitest'
import { type OpenedStore, openStore, queuedChange } from '#tests/support/open-mail-store.ts'
import { inTransaction } from '../../transaction.ts'
import { _putEmail } from '../messages/row-write.ts'

let opened: OpenedStore

beforeEach(() => {
  opened = openStore()
})

/**
 * Reads the first account of the list, so it suits only a store that holds no other account.
 */
const readBack = (account: object) => {
  opened.mail.setAccount({ id: 'a', ...account })
  return opened.mail.getAccounts()[0]
}

test('an account is restored as it was last known, with yes, no, empty and unknown apart', () => {
  const known = {
    id: 'a',
    email: 'ada@post.example',
    name: 'Ada',
    platform: 'outlook',
    needsReauth: true,
    isConnected: false,
    unreadCount: 7,
    scopes: ['mail'],
    folders: { primary: [{ id: 'INBOX', children: [{ id: 'x' }] }], more: [] },
    sendAs: [],
    groups: [],
    hasEmailScope: false,
    isShared: true,
    isGlobalDefault: false,
    promoSignatureEnabled: true,
    preferredFromAddress: null,
    senderName: 'Ada L.',
  }
  // The null of preferredFromAddress means a cleared setting and has to come back as null, not be
  // absent like an unknown one.
  expect(readBack(known)).toMatchObject(known)

  // 'yes' is no boolean, so boolToNullableInt stores NULL. 1e18 exceeds the largest safe integer,
  // 9007199254740991, so safeCount stores 0.
  const unknown = readBack({ hasEmailScope: 'yes', unreadCount: 1e18 })
  // This write goes over the account above. promoSignatureEnabled keeps its earlier true although
  // the new record lacks it, while the other fields fall back to their defaults.
  expect(unknown).toMatchObject({
    email: '',
    platform: 'gmail',
    isConnected: true,
    needsReauth: false,
    unreadCount: 0,
    folders: null,
    sendAs: null,
    promoSignatureEnabled: true,
  })
  // toMatchObject ignores extra fields, so absence has to be checked name by name.
  for (const name of [
    'groups',
    'hasEmailScope',
    'isShared',
    'isGlobalDefault',
    'preferredFromAddress',
    'senderName',
  ]) {
    expect(unknown).not.toHaveProperty(name)
  }
  // The server's names are accepted too, and a known false replaces the true that was kept so far.
  expect(readBack({ account_email: 'x', needs_reauth: true, promo_signature_enabled: false })).toMatchObject({
    email: 'x',
    needsReauth: true,
    promoSignatureEnabled: false,
  })
  // Damaged JSON in one column must not prevent the account from being read.
  opened.store.connection.exec(`UPDATE accounts SET folders_json = '{', groups_json = '[', scopes_json = 'x'`)
  expect(opened.mail.getAccounts()).toMatchObject([{ folders: null, scopes: null }])
})

test('a list adds and updates accounts, and updates which folders are trash and spam', () => {
  const { mail, values } = opened
  const trash = { id: 'TRASH' }
  expect(mail.hasAccounts()).toBe(false)
  // Entries without an id are skipped, and neither an empty list nor null adds anything.
  for (const nothing of [[], null, [{ email: 'no id' }, null]]) mail.setAccounts(nothing)
  expect(mail.hasAccounts()).toBe(false)
  // Folders arrive either grouped or as a plain list, and the same folder may occur twice.
  mail.setAccounts([
    { id: 'b', folders: { primary: [trash, trash] } },
    { id: 'a', folders: [trash] },
  ])
  const trashes = () => values('SELECT account_id FROM folder_kinds WHERE is_trash = 1 ORDER BY 1')
  expect(trashes()).toEqual(['a', 'b'])
  mail.setAccounts([{ id: 'a', folders: { primary: [] } }])
  expect(trashes()).toEqual(['b'])
  const order = () => mail.getAccounts().map(({ id }) => id)
  // Updating a alone neither removed b nor moved a in front of it. The next list names all the
  // accounts, and its order is taken over.
  expect(order()).toEqual(['b', 'a'])
  mail.setAccounts([{ id: 'c' }, { id: 'a' }, { id: 'b' }])
  expect(order()).toEqual(['c', 'a', 'b'])
})

test.each([
  ['at once', false],
  ['piece by piece', true],
])('removing an account %s deletes only what no other account has', (_how, inPieces) => {
  const { mail, store, values, insert } = opened
  const put = (id: string, accountId: string) =>
    _putEmail(store, { id, accountId, subject: id, textBody: 'lamp', unread: true }, ['INBOX'])
  mail.setAccounts([{ id: 'a' }, { id: 'c' }])
  inTransaction(store.connection, () => {
    // The same id is written for several accounts, with a last, so a is the one that has to hand
    // over shared and left when it goes.
    put('shared', 'b')
    put('shared', 'c')
    put('shared', 'a')
    put('left', 'b')
    put('left', 'a')
    put('own', 'a')
  })
  mail.saveFolderCursor('a', 'INBOX', { hasMore: true })
  mail.saveAccountSyncState({ accountId: 'a' })
  // Only walk belongs to a. The payload of torn cannot be parsed, and must neither stop the
  // removal nor be deleted by it.
  for (const [id, payload] of Object.entries({
    walk: '{"accountId":"a"}',
    run: '{"accountId":"b"}',
    torn: '{',
  }))
    insert('calendar_events', { platform: 'google', id, payload })
  expect(mail.countUnreadInFolder('a', 'INBOX')).toBe(3)

  if (inPieces) {
    // Adds 600 messages in two folders each, 1,200 folder rows, which is more than the first call
    // below clears.
    const many = Array.from({ length: 600 }, (_, n) => ({ id: `own${n}`, accountId: 'a', textBody: 'lamp' }))
    mail.setEmails(many.map(email => ({ email, folders: ['INBOX', 'Work'] })))
    const hasMailLeft = () => values(`SELECT 1 FROM email_folders WHERE account_id = 'a' LIMIT 1`).length > 0
    expect([mail.deletePartOfAccount('a'), hasMailLeft()]).toEqual([true, true])
    // An account that is added again in the middle must not count as complete.
    expect(mail.getFolderCursor('a', 'INBOX')).toBeNull()
    // The second call finishes the folder rows, and false tells the caller to stop.
    expect([mail.deletePartOfAccount('a'), hasMailLeft()]).toEqual([false, false])
  }
  mail.deleteAccount('a')
  // own had no other account and is gone. shared moves to c, which is in the account list, and
  // left to b, which is not but still has the message.
  expect(values(`SELECT id || ' ' || account_id FROM emails ORDER BY id`)).toEqual(['left b', 'shared c'])
  expect(values(`SELECT email_id FROM email_fts('lamp') ORDER BY 1`)).toEqual(['left', 'shared'])
  expect(values('SELECT email_id FROM email_bodies ORDER BY 1')).toEqual(['left', 'shared'])
  expect(values('SELECT DISTINCT account_id FROM email_folders ORDER BY 1')).toEqual(['b', 'c'])
  expect([mail.getFolderCursor('a', 'INBOX'), mail.getAllAccountSyncStates()]).toEqual([null, []])
  expect(mail.countUnreadInFolder('a', 'INBOX')).toBe(0)
  expect(values('SELECT id FROM calendar_events ORDER BY id')).toEqual(['run', 'torn'])
  // Both ways end with the same count, for left and shared: clearing in pieces leaves the handing
  // over to deleteAccount.
  expect(opened.logLines.at(-1)).toBe(
    '[OfflineCache] deleteAccount kept shared rows account_id:ca978112ca1b rehomed:2',
  )
})

test('a conversation can be snoozed again after its account was removed and added', () => {
  const { mail } = opened
  const put = (threadId: string, state: 'snoozed' | 'resurfaced', day: number, version: number) => {
    // The day is put behind a fixed zero, so this works only for days 1 to 8.
    const [snoozedAt, snoozedUntil] = [`2026-01-0${day}T08:00:00.000Z`, `2026-01-0${day + 1}T08:00:00.000Z`]
    const times = { snoozedAt, snoozedUntil, resurfacedAt: null, effectiveSortAt: null }
    return mail.upsertThreadSnooze({ accountId: 'a', threadId, state, version, ...times })
  }
  put('returned', 'resurfaced', 1, 3)
  put('hidden', 'snoozed', 1, 3)
  mail.deleteAccount('a')
  // Version 1 is lower than the 3 stored before the removal, yet it has to be accepted, as
  // versions may start anew with the account.
  expect(put('returned', 'snoozed', 5, 1)).toBe(1)
  // hidden was not written again, so its snooze has outlasted the removal.
  expect(mail.listThreadSnoozeIds('a', 'snoozed').toSorted()).toEqual(['hidden', 'returned'])
})

test('a failed send does not block clearing while its account is removed', () => {
  const { mail, insert } = opened
  mail.setAccounts([{ id: 'a' }, { id: 'b' }])
  insert('op_queue', queuedChange('send', {}, { account_id: 'a', status: 'dead' }))
  expect(mail.findUnsentWork()).toBe('failed_send')
  mail.deleteAccount('a')
  expect(mail.findUnsentWork()).toBeNull()
  mail.setAccounts([{ id: 'a' }])
  // The failed send counts again without being inserted anew: removal only hid it.
  expect(mail.findUnsentWork()).toBe('failed_send')
})

test('an account with an unsaved draft shows it after being removed and added, and does not block clearing in between', () => {
  const { mail } = opened
  const draft = { id: 'd', accountId: 'a', isDraft: true, subject: 'Older' }
  mail.setAccounts([{ id: 'a' }, { id: 'b' }])
  mail.setEmails([{ email: draft, folders: ['DRAFT'] }])
  mail.setPendingDraft('d', 'a', { subject: 'Newer' }, 'then')
  mail.setEmails([{ email: { ...draft, subject: 'Server' }, folders: ['DRAFT'] }])
  // While the draft is pending, a copy from the server does not replace the subject that the
  // message had.
  expect([mail.getEmail('d')?.subject, mail.findUnsentWork()]).toEqual(['Older', 'pending_draft'])

  mail.deleteAccount('a')
  expect(mail.findUnsentWork()).toBeNull()
  mail.setAccounts([{ id: 'a' }])
  mail.setEmails([{ email: draft, folders: ['DRAFT'] }])
  expect(mail.getEmail('d')?.subject).toBe('Older')
  // The unsaved text itself was kept through the removal, and blocks clearing again once its
  // account is back.
  expect([mail.getPendingDraft('d')?.payload, mail.findUnsentWork()]).toEqual([
    { subject: 'Newer' },
    'pending_draft',
  ])
})
