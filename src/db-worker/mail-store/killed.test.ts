/*
 * Kills a writing process several times and checks that the reopened store has the last answered
 * step and an intact file.
 */
import { expect, test } from 'vitest'
import { openStore } from '#tests/support/open-mail-store.ts'
import { readSteps, writeUntilKilled } from '../fixtures/write-until-killed.ts'

const KILLS = 4

test('what was answered before the process is killed is there afterwards', async () => {
  const { mail, folder, values } = openStore()
  mail.close()
  let step = 0
  for (let kill = 0; kill < KILLS; kill++) {
    step = await writeUntilKilled(folder, step)
    mail.open()
    const steps = readSteps(mail).map(Number)
    // One step further is allowed too: its write may have landed just before the kill.
    for (const found of steps) expect([step, step + 1]).toContain(found)
    expect(values('SELECT folder_id FROM folder_kinds')).toEqual([`F${steps[0]}`])
    expect(values('PRAGMA integrity_check')).toEqual(['ok'])
    mail.close()
  }
})
