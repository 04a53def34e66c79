/*
 * Checks deferred writes of JSON against real files in a folder made anew for each test.
 * Scheduling returns a promise for the caller's own value, while the flush writes synchronously
 * and may meet a write that is still running.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { flushDeferredJsonWritesSync, scheduleDeferredJsonWriteSettled } from './deferred-json.ts'

let folder: string

beforeEach(() => {
  folder = temporaryFolder()
})

const read = (path: string): unknown => JSON.parse(readFileSync(path, 'utf8'))

test('the newest of several values is written, and every caller is informed', async () => {
  const path = join(folder, 'new', 'folder', 'a.json')
  // All three are scheduled before any is awaited, in a folder that does not exist yet.
  await Promise.all([1, 2, 3].map(value => scheduleDeferredJsonWriteSettled(path, { value }, 'test')))
  expect(read(path)).toEqual({ value: 3 })
  // No temporary file may remain beside the result.
  expect(readdirSync(join(folder, 'new', 'folder'))).toEqual(['a.json'])
})

test('a flush during a running write leaves its own text in the file, whatever the timing', async () => {
  const path = join(folder, 'b.json')
  for (let round = 0; round < 2_000; round++) {
    // Waits zero to six turns of the event loop, depending on the round.
    const older = scheduleDeferredJsonWriteSettled(path, { round, text: 'older' }, 'test')
    // In each round the flush overtakes the write at another point.
    for (let turn = 0; turn < round % 7; turn++) await new Promise(resolve => setImmediate(resolve))
    const newer = scheduleDeferredJsonWriteSettled(path, { round, text: 'newer' }, 'test')
    flushDeferredJsonWritesSync()
    await Promise.all([older, newer])
    // Gives a late step of the older write one more turn in which it could still overwrite the
    // file.
    await new Promise(resolve => setImmediate(resolve))
    expect(read(path)).toEqual({ round, text: 'newer' })
  }
  await scheduleDeferredJsonWriteSettled(path, 'last', 'test')
  expect(read(path)).toBe('last')
})

test('a failed write rejects its own caller, and the next value is written normally', async () => {
  const blocked = join(folder, 'blocked')
  const path = join(blocked, 'c.json')
  // A file now stands where the next path needs a folder, so that write must fail.
  await scheduleDeferredJsonWriteSettled(blocked, 'a file where a folder should be', 'test')
  await expect(scheduleDeferredJsonWriteSettled(path, 1, 'test')).rejects.toThrow()
  // Undefined is refused by throwing at once, not through the promise.
  expect(() => scheduleDeferredJsonWriteSettled(path, undefined, 'test')).toThrow('no JSON form')
  rmSync(blocked)
  await scheduleDeferredJsonWriteSettled(path, 2, 'test')
  expect(read(path)).toBe(2)
  expect(existsSync(`${path}.async.tmp`)).toBe(false)
})
