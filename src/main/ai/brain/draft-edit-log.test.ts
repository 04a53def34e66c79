/*
 * Runs the edit queue against real files in temporary folders, through restarts, overlapping
 * changes, unreadable files and a killed process. A second `openLog` on the same folder plays the
 * restart, because the two instances share nothing but the file. Expected queues are pairs of
 * second and failed uploads, so [2, 4] is the edit of second 2 after four failures.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, renameSync, rmdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, test } from 'vitest'
import { captureLog } from '#tests/support/captured-log.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import type { AiDraftEditEvidence } from './api.ts'
import { AiDraftEditLog } from './draft-edit-log.ts'

/**
 * The original text is the same by default, so the second alone decides whether two edits count as
 * the same.
 */
const editAt = (second: number, changes: Partial<AiDraftEditEvidence> = {}): AiDraftEditEvidence => ({
  occurredAt: new Date(second * 1000).toISOString(),
  aiOriginalHtml: '<p>Dear all</p>',
  finalHtml: '<p>Hi</p>',
  mode: 'reply',
  subject: '',
  toCount: 1,
  ccCount: 0,
  bccCount: 0,
  firstRecipientName: '',
  ...changes,
})

const openLog = (folder = temporaryFolder(), userId = 'ada@x.example') => {
  const log = new AiDraftEditLog(folder)
  log.openForUser(userId)
  return {
    folder,
    log,
    path: join(folder, 'ai-draft-edits/ada_x_example.json'),
    /** The times and the numbers of attempts of the waiting edits. */
    waiting: async () =>
      (await log.read()).map(({ evidence, attempts }) => [Date.parse(evidence.occurredAt) / 1000, attempts]),
  }
}

test('an edit waits for its upload, also after a restart, until it is accepted or has failed too often', async () => {
  const readLog = captureLog()
  const { log, folder, path } = openLog()
  const [first, second] = [editAt(1), editAt(2)]
  await log.enqueue(first)
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({
    schema: 1,
    pending: [{ evidence: first, attempts: 0, lastAttemptAt: first.occurredAt }],
  })
  await log.enqueue(second)
  // The same edit as the first to `isSame`, but `enqueue` does not look for duplicates and stores
  // it too. The next one has a count of the wrong type and is refused with a warning, not a
  // rejection.
  await log.enqueue(editAt(1, { finalHtml: 'sent again' }))
  await log.enqueue({ ...editAt(3), toCount: '1' as never })
  expect(await log.read()).toHaveLength(3)

  const next = openLog(folder)
  // Four failures are one short of the limit, so the edit is still kept. The fifth one below drops
  // it.
  for (let attempt = 1; attempt < 5; attempt++) await next.log.markAttempted(second)
  expect(await next.waiting()).toEqual([
    [1, 0],
    [2, 4],
    [1, 0],
  ])
  await next.log.markAttempted(second)
  expect(await readLog()).toContain('dropping entry attempts:5 occurred_at:1970-01-01T00:00:02.000Z')
  // Only the time matches, so nothing is removed. The next call removes both entries of second 1,
  // because the final text is not compared.
  await next.log.ackUploaded(editAt(1, { aiOriginalHtml: 'another draft' }))
  expect(await next.waiting()).toHaveLength(2)
  await next.log.ackUploaded(first)
  expect(await next.waiting()).toEqual([])
})

test('overlapping changes are all stored, each in the file of its own user, and the newest twenty are kept', async () => {
  const { log, folder, waiting } = openLog()
  // Not awaited, so the changes overlap. Each takes its file at the moment of the call, which is
  // why the later switch to another user and the closing cannot redirect them.
  const changes = Array.from({ length: 22 }, (_, second) => log.enqueue(editAt(second)))
  changes.push(log.ackUploaded(editAt(5)))
  log.openForUser('ben')
  changes.push(log.enqueue(editAt(99)))
  log.close()
  await log.enqueue(editAt(100))
  await Promise.all(changes)
  expect(await waiting()).toEqual([])
  // Of the seconds 0 to 21 the limit leaves 2 to 21, and 5 was acknowledged.
  expect((await openLog(folder).waiting()).map(([second]) => second)).toEqual(
    Array.from({ length: 20 }, (_, place) => place + 2).filter(second => second !== 5),
  )
  expect(await openLog(folder, 'ben').waiting()).toEqual([[99, 0]])
})

test('a queue that is temporarily unreadable is kept, and only a damaged one is replaced', async () => {
  const { log, path, waiting } = openLog()
  await log.enqueue(editAt(1))
  renameSync(path, `${path}.away`)
  // A folder in the place of the file makes reading fail while the queue itself is intact under
  // its other name.
  mkdirSync(path)
  expect(await waiting()).toEqual([])
  for (const change of [log.enqueue(editAt(2)), log.markAttempted(editAt(1)), log.ackUploaded(editAt(1))])
    await expect(change).rejects.toMatchObject({ code: 'EISDIR' })
  rmdirSync(path)
  renameSync(`${path}.away`, path)
  // A failed change does not block the next one. Edit 2 was rejected, so it is missing below.
  await log.enqueue(editAt(3))
  expect(await waiting()).toEqual([
    [1, 0],
    [3, 0],
  ])
  const entry = { evidence: editAt(4), attempts: 1, lastAttemptAt: '' }
  writeFileSync(path, JSON.stringify({ schema: 1, pending: [null, { attempts: 0 }, entry] }))
  expect(await waiting()).toEqual([[4, 1]])
  writeFileSync(path, '{"schema":1,"pen')
  await log.enqueue(editAt(5))
  expect(await waiting()).toEqual([[5, 0]])
})

test('a process that is killed while edits arrive has lost none that it has confirmed', async () => {
  const { folder, waiting } = openLog()
  const script = join(folder, 'writer.mjs')
  writeFileSync(
    script,
    `import { AiDraftEditLog } from ${JSON.stringify(new URL('./draft-edit-log.ts', import.meta.url).href)}
    const log = new AiDraftEditLog(${JSON.stringify(folder)})
    log.openForUser('ada@x.example')
    const edit = ${JSON.stringify(editAt(0, { finalHtml: 'x'.repeat(50_000) }))}
    for (let second = Number(process.argv[2]); ; second++) {
      await log.enqueue({ ...edit, occurredAt: new Date(second * 1000).toISOString() })
      console.log(second)
    }`,
  )
  let last = 0
  for (const edits of [1, 4, 9, 30]) {
    const begin = last + 1
    const writer = spawn(process.execPath, [script, String(begin)], { stdio: ['ignore', 'pipe', 'inherit'] })
    const ended = once(writer, 'exit')
    for await (const line of createInterface(writer.stdout)) {
      last = Number(line)
      // Lines already in the pipe are still read after the kill. A second is printed after its
      // `enqueue` has resolved, so `last` ends as the newest confirmed edit.
      if (last >= begin + edits) writer.kill('SIGKILL')
    }
    await ended
    const stored = (await waiting()).map(([second]) => Number(second))
    const newest = stored.at(-1) ?? 0
    // The kill can fall between the write and the printed line, so the file may be ahead.
    expect(newest).toBeGreaterThanOrEqual(last)
    const expected = Array.from({ length: Math.min(newest, 20) }, (_, place) => newest - place).reverse()
    expect(stored).toEqual(expected)
    // Continuing after `last` as printed could store a second twice and break the row without
    // gaps.
    last = newest
  }
})
