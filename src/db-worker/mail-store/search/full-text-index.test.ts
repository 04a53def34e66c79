/*
 * Opens a store, changes its index with SQL so that it looks like the work of earlier rules, then
 * closes and reopens the mail to let the rebuild run on its timers. The table `email_fts_rebuild`
 * exists as long as a rebuild is unfinished and holds the last row id reached, so both tests watch
 * it to follow the progress.
 */
import { expect, test } from 'vitest'
import { openStore } from '#tests/support/open-mail-store.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { inTransaction } from '../../transaction.ts'
import { hasTable } from '../core/tables.ts'
import { _putEmail } from '../messages/row-write.ts'
import { _ftsMatchSource } from './full-text-index.ts'

test('while an index of an earlier version is rebuilt, every message is found exactly once', async () => {
  const { mail, store, values, logLines } = openStore()
  const putMessage = (n: number, subject: string) =>
    _putEmail(store, { id: `m${n}`, accountId: 'a', subject, to: [`ada${n}@post.example`] }, ['INBOX'])
  inTransaction(store.connection, () => {
    // More than four batches of 100 rows, which leaves time to change messages while the rebuild
    // is under way.
    for (let n = 0; n < 450; n++) putMessage(n, 'lighthouse')
  })
  store.connection.exec(`
    DROP TABLE email_fts;
    CREATE VIRTUAL TABLE email_fts USING fts5(email_id UNINDEXED, subject, snippet, from_addr, body);
    INSERT INTO email_fts (rowid, email_id, subject) SELECT rowid, id, subject FROM emails;`)
  const found = (match: string) =>
    store
      .statement(`SELECT email_id FROM ${_ftsMatchSource(store)}`)
      .all({ match })
      .map(row => row.email_id)
  const isRenewing = () => hasTable(store.connection, 'email_fts_rebuild')

  mail.close()
  mail.open()
  // The old table has no recipients, so `ada3` cannot be found yet, while subjects still can.
  expect([found('lighthouse').length, found('ada3').length]).toEqual([450, 0])
  await waitFor(
    'the first batch',
    () => values('SELECT last_rowid FROM email_fts_rebuild WHERE last_rowid > 0')[0],
  )
  // The new entry hides the old one with the same row id, and old matches are joined to `emails`,
  // which drops the deleted message. So 450 less the renamed and the deleted one leaves 448.
  inTransaction(store.connection, () => putMessage(449, 'keeper'))
  store.connection.exec(`DELETE FROM emails WHERE id = 'm448'`)
  expect([found('lighthouse').length, found('keeper')]).toEqual([448, ['m449']])

  const [reached] = values('SELECT last_rowid FROM email_fts_rebuild')
  mail.close()
  mail.open()
  expect(values('SELECT last_rowid FROM email_fts_rebuild')).toEqual([reached])
  await waitFor('the whole index', () => !isRenewing())
  // The distinct ids and the total are both 448, so no message comes from both tables.
  expect(new Set(found('lighthouse')).size).toBe(448)
  expect([found('lighthouse').length, found('ada3')]).toEqual([448, ['m3']])
  expect(logLines).toContain('[OfflineCache] recipient FTS rebuild complete')
  expect(hasTable(store.connection, 'email_fts_legacy')).toBe(false)
})

test('entries made by earlier rules are rebuilt once, at the next opening', async () => {
  const { mail, store, values } = openStore()
  inTransaction(store.connection, () => {
    const htmlBody = '<p>Viele Gr&uuml;&szlig;e</p>'
    for (const id of ['old', 'good'])
      _putEmail(store, { id, accountId: 'a', subject: id, htmlBody }, ['INBOX'])
    _putEmail(store, { id: 'header', accountId: 'a', subject: 'Grüße' }, ['INBOX'])
  })
  // Without the version table the next opening takes the entries for old ones. Two of them get
  // broken words, and `good` stays as it was.
  store.connection.exec(`
    DROP TABLE email_fts_texts;
    UPDATE email_fts SET body = 'Viele Gr uml szlig e' WHERE email_id = 'old';
    UPDATE email_fts SET subject = 'Gr e' WHERE email_id = 'header';`)
  const listFound = () =>
    values(`SELECT email_id FROM email_fts WHERE email_fts MATCH '"grüsse"' ORDER BY email_id`)
  expect(listFound()).toEqual(['good'])

  mail.close()
  mail.open()
  const isRenewing = () => hasTable(store.connection, 'email_fts_rebuild')
  await waitFor('the renewal', () => !isRenewing())
  expect(listFound()).toEqual(['good', 'header', 'old'])
  // The version is noted by now, so this opening must not start another rebuild.
  mail.close()
  mail.open()
  expect(isRenewing()).toBe(false)
})
