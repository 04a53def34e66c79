/*
 * Checks both results of `settleConfigWrite` with a real store on a temporary folder, which is
 * made unusable between two writes.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { createUserConfigStore } from '#main/foundation/user-config/store.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { settleConfigWrite } from './config-writes.ts'

test('a preference that cannot be written returns false and is reported', async () => {
  const tracked: unknown[] = []
  // Keeps the arguments of each call as one array, hence the nested arrays in the last check.
  setTracker({ track: (...event) => void tracked.push(event) })
  afterUse(() => setTracker(undefined))
  const folder = temporaryFolder()
  const config = createUserConfigStore(() => folder)
  expect(await settleConfigWrite('theme', config.setTheme('dark'))).toBe(true)

  // A folder that is merely missing could be created again, but nothing can be written below a
  // plain file.
  rmSync(folder, { recursive: true })
  writeFileSync(folder, 'a file in place of the folder')
  expect(await settleConfigWrite('theme', config.setTheme('light'))).toBe(false)
  const failure = { field: 'theme', error_class: expect.stringMatching(/./) }
  // The exact list also shows that the successful first write reported nothing.
  expect(tracked).toEqual([['settings_preference_write_failed', failure]])
})
