/*
 * Checks the two environment variables that change a launch: one moves the user data, the other
 * asks for a marker file. The variables are passed in as objects, so the environment of the test
 * run is neither read nor changed.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createAppFacts } from '#platform/process/app-facts.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { applyUserDataOverride, writeBootSmokeMarker } from './start-overrides.ts'

test.each<[string, boolean, Record<string, string>, boolean]>([
  ['a run from source', false, {}, true],
  ['a packaged build', true, {}, false],
  ['a packaged build that allows it', true, { VEDOVUD_ALLOW_USER_DATA_OVERRIDE: '1' }, true],
])('another user data folder: %s', (_, isPackaged, variables, applies) => {
  // Fresh facts for each case keep a move from reaching the next one.
  const facts = createAppFacts()
  const app = { isPackaged, moveFolders: facts.moveFolders }
  const usual = facts.userDataFolder
  const given = { ...variables, VEDOVUD_USER_DATA_DIR: '/data/second' }
  expect(applyUserDataOverride(app, given)).toBe(applies ? '/data/second' : null)
  expect(facts.userDataFolder).toBe(applies ? '/data/second' : usual)
  if (applies) expect(facts.logsFolder).toBe('/data/second/logs')
})

test('the marker for the end of the start is written completely or not at all', () => {
  const folder = temporaryFolder()
  const VEDOVUD_BOOT_MARKER = join(folder, 'run/boot.json')
  expect(writeBootSmokeMarker({ version: '1.2.3' }, { VEDOVUD_BOOT_MARKER })).toBe(true)
  // The fixed fields come first and the payload is spread after them.
  expect(JSON.parse(readFileSync(VEDOVUD_BOOT_MARKER, 'utf8'))).toEqual({
    bootComplete: true,
    pid: process.pid,
    at: expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/),
    version: '1.2.3',
  })
  expect(existsSync(`${VEDOVUD_BOOT_MARKER}.tmp`)).toBe(false)

  // A plain file stands where the marker's folder should be, so creating that folder fails, and
  // the error becomes `false` instead of being thrown.
  writeFileSync(join(folder, 'file'), '')
  expect(writeBootSmokeMarker({}, { VEDOVUD_BOOT_MARKER: join(folder, 'file/boot.json') })).toBe(false)
  expect(writeBootSmokeMarker({}, {})).toBe(false)
})
