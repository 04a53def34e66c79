/*
 * Kills a writing process several times and checks after each kill that the store is intact and
 * has lost no answered step. The step reached is handed on, so each round continues on the file
 * that the previous kill left behind.
 */
import { expect, test } from 'vitest'
import { openStore } from '#tests/support/open-mail-store.ts'
import { readSteps, writeUntilKilled } from '../../fixtures/write-until-killed.ts'

const KILLS = 4

/**
 * Selects messages whose folder or search entry belongs to another step, and drafts that no server has and
 * that lack their text.
 */
const MISMATCHES = `
  SELECT e.id FROM emails e JOIN email_folders ef ON ef.email_id = e.id JOIN email_fts ON email_fts.rowid = e.rowid
  WHERE e.id GLOB 'm*' AND (folder_id <> iif(e.subject % 2, 'INBOX', 'Work') OR body <> 'step' || e.subject)
  UNION ALL SELECT id FROM emails WHERE id GLOB 'offline*' AND id NOT IN (SELECT email_id FROM draft_pending)`

test('everything that was answered before the process is killed is still there afterwards', async () => {
  const { mail, folder, values } = openStore()
  mail.close()
  let step = 0
  for (let kill = 0; kill < KILLS; kill++) {
    step = await writeUntilKilled(folder, step)
    mail.open()
    const steps = readSteps(mail).map(Number)
    // The step after the last answered one may have been committed before its answer got out, so
    // both numbers are right.
    for (const found of steps) expect([step, step + 1]).toContain(found)
    expect(values('SELECT folder_id FROM folder_kinds')).toEqual([`F${steps[0]}`])
    expect(values('PRAGMA integrity_check')).toEqual(['ok'])
    expect(values(MISMATCHES)).toEqual([])
    mail.close()
  }
})
