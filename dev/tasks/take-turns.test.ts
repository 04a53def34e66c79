/*
 * Tests the lock and the reuse of results with a real SQLite file in a temporary folder. Two
 * `check` calls made together use separate connections, so they compete as two processes would.
 * The first gets the lock, because `runInTurn` does not pause before its first attempt, and the
 * second retries after 100 ms.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { fingerprintFiles, type Result, runInTurn } from './take-turns.ts'

const openCheckout = () => {
  const folder = temporaryFolder()
  const file = join(folder, 'turn.sqlite')
  const edit = (source: string) => writeFileSync(join(folder, 'a.ts'), source)
  // `outcome` is what this run's own work would return, so a different outcome in the result shows
  // that it was reused.
  const check = (outcome: Result['outcome'], meanwhile?: () => void) =>
    runInTurn({
      file,
      readFingerprint: () => fingerprintFiles(folder, ['*.ts']),
      work: async () => {
        // The pause makes the work finish in a later millisecond than the one in which the waiting
        // run asked. A failure is shared only if `finished_at` is greater than that time.
        await new Promise(resolve => setTimeout(resolve, 5))
        meanwhile?.()
        return { outcome, output: outcome }
      },
    })
  edit('first')
  return { folder, file, edit, check }
}

test.for([
  { first: 'passed', waiting: 'passed', isLaterReused: true },
  { first: 'failed', waiting: 'failed', isLaterReused: false },
] as const)('a waiting run reuses a result that $first', async ({ first, waiting, isLaterReused }) => {
  const { check } = openCheckout()
  const [, second] = await Promise.all([check(first), check('interrupted')])
  expect(second).toEqual({ outcome: waiting, output: waiting, isReused: true })
  // This run asks after the first has finished, so it may reuse a pass but not a failure.
  expect((await check('passed')).isReused).toBe(isLaterReused)
})

test('a waiting run does the work itself after an interrupted one', async () => {
  const { check } = openCheckout()
  const [, second] = await Promise.all([check('interrupted'), check('passed')])
  expect(second).toMatchObject({ outcome: 'passed', isReused: false })
})

test('a result does not count for files that changed during the work or after it', async () => {
  const { folder, edit, check } = openCheckout()
  const [, second] = await Promise.all([check('failed', () => edit('second')), check('passed')])
  expect(second).toMatchObject({ outcome: 'passed', isReused: false })
  // Renaming keeps the content and size, but the path is part of the fingerprint, so the stored
  // pass no longer counts.
  renameSync(join(folder, 'a.ts'), join(folder, 'b.ts'))
  expect(await check('failed')).toMatchObject({ outcome: 'failed', isReused: false })
})

test('a run waits for another process, and goes on when that is killed', async () => {
  const { file, check } = openCheckout()
  const script = `
    const { runInTurn } = await import(${JSON.stringify(new URL('take-turns.ts', import.meta.url))})
    const work = () => new Promise(() => setInterval(() => console.log('working'), 20))
    await runInTurn({ file: ${JSON.stringify(file)}, readFingerprint: () => '', work })`
  const holder = spawn(process.execPath, ['--input-type=module', '--eval', script])
  onTestFinished(() => void holder.kill('SIGKILL'))
  // The output comes from inside the work, so the other process holds the lock from here on.
  await once(holder.stdout, 'data')

  // The callback runs during the waiting run's work, and so proves that this work began only after
  // the kill.
  const waiting = check('passed', () => expect(holder.killed).toBe(true))
  await once(holder.stdout, 'data')
  await once(holder.stdout, 'data')
  holder.kill('SIGKILL')
  expect((await waiting).outcome).toBe('passed')
})
