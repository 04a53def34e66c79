/*
 * Tests the JSON file of a user on a real disk, including simultaneous writes, leftovers of killed
 * processes and files that cannot be used. Each file object starts in a folder that does not exist
 * yet, so the first write has to create it. Directories placed at the file's path provoke failures
 * of reading and writing.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { captureLog } from '#tests/support/captured-log.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { userJsonFile } from './user-json-file.ts'

const openFile = (userId = 'ada@x.example') => {
  const folder = join(temporaryFolder(), 'new', 'folder')
  const path = join(folder, 'ada_x_example.json')
  return { folder, path, file: userJsonFile({ folder, userId, schema: 3, tag: '[Notes]' }) }
}

test('written content can be read again, and of many simultaneous writes one complete file remains', async () => {
  const { folder, path, file } = openFile()
  const other = userJsonFile({ folder, userId: '', schema: 3, tag: '[Notes]' })
  expect(await file.read()).toBeUndefined()
  // The lengths are 0, 100,000 and 200,000 characters in turn. A mixture of two writes would break
  // the JSON or give a length that does not fit `at`.
  await Promise.all([...Array(20).keys()].map(at => file.write({ at, text: 'x'.repeat(100_000 * (at % 3)) })))
  const { at, text } = (await file.read()) ?? {}
  expect(text).toBe('x'.repeat(100_000 * (Number(at) % 3)))
  await file.write({ at: 1, list: ['é'] })
  expect(readFileSync(path, 'utf8')).toBe('{"schema":3,"at":1,"list":["é"]}')
  expect(await file.read()).toEqual({ at: 1, list: ['é'] })
  expect(await other.read()).toBeUndefined()
  // An empty user id gets the name default.json, so it does not share a file with a real user.
  await other.write({})
  expect(readdirSync(folder).sort()).toEqual(['ada_x_example.json', 'default.json'])
})

test('the next write removes the temporary files of a killed process', async () => {
  const { folder, path, file } = openFile()
  mkdirSync(folder, { recursive: true })
  // Ends in .tmp but does not begin with "ada_x_example.json.", so it belongs to another file and
  // has to stay.
  const ofAnother = 'ada.json.1.tmp'
  for (const leftover of [`${path}.1.tmp`, `${path}.2.tmp`, join(folder, ofAnother)])
    writeFileSync(leftover, 'Dear Ben')
  // The three writes share one removal and wait for it. A separate removal for each could delete
  // the temporary file of a write that is already running.
  await Promise.all([1, 2, 3].map(at => file.write({ at })))
  expect(readdirSync(folder).sort()).toEqual([ofAnother, 'ada_x_example.json'])
})

test('a damaged or foreign file counts as missing, but a temporarily unreadable one is a failure', async () => {
  const readLog = captureLog()
  const { folder, path, file } = openFile()
  mkdirSync(folder, { recursive: true })
  // Only the first two texts are invalid JSON, hence the two log lines below. The other four can
  // be parsed but are no record or have the wrong schema, where "3" is not 3.
  for (const text of ['', '{"schema":3,"to":hunter2', '{"schema":2}', '{"schema":"3"}', '[3]', 'null']) {
    writeFileSync(path, text)
    expect(await file.read(), text).toBeUndefined()
  }
  const log = await readLog()
  expect(log.match(/\[Notes\] parse failed err:/g)).toHaveLength(2)
  expect(log).not.toContain('[Notes] read failed')
  expect(log).not.toContain('hunter2')

  const unreadable = openFile()
  // Reading a directory gives EISDIR and not ENOENT, so the file is not taken as missing and the
  // error reaches the caller.
  mkdirSync(unreadable.path, { recursive: true })
  await expect(unreadable.file.read()).rejects.toMatchObject({ code: 'EISDIR' })
  expect(await readLog()).toContain('[Notes] read failed err:EISDIR')
})

test('a failed write is reported, keeps the old file and leaves no temporary one', async () => {
  const readLog = captureLog()
  const { folder, file } = openFile()
  await file.write({ at: 1 })
  // JSON.stringify throws for a BigInt, which happens before the disk is touched.
  await expect(file.write({ at: 2n })).rejects.toThrow(TypeError)
  expect(await file.read()).toEqual({ at: 1 })
  expect(readdirSync(folder)).toHaveLength(1)

  const blocked = openFile()
  // A file cannot replace a directory, so this write fails at the disk instead of at the
  // serialising.
  mkdirSync(blocked.path, { recursive: true })
  await expect(blocked.file.write({ at: 1 })).rejects.toThrow()
  expect(readdirSync(blocked.folder)).toHaveLength(1)
  expect((await readLog()).match(/\[Notes\] write failed err:/g)).toHaveLength(2)
})
