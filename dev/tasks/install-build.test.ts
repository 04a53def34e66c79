/*
 * Installs several small builds into one folder and sets file times back to 1970 instead of
 * waiting for an hour to pass.
 */
import { existsSync, mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { installBuild } from './install-build.ts'

test('the parts of an earlier build are kept for an hour, then deleted together with the folders of interrupted builds', () => {
  const folder = temporaryFolder()
  const install = (file: string) => {
    const staging = mkdtempSync(join(folder, 'staging-'))
    mkdirSync(dirname(join(staging, file)), { recursive: true })
    writeFileSync(join(staging, file), '')
    installBuild(staging, folder)
  }
  const makeOld = (file: string) => utimesSync(join(folder, file), 0, 0)
  const [first, second, third, leftBehind] = [
    'ui/assets/a.js',
    'ui/assets/b.js',
    'ui/assets/c.js',
    'page-scripts-1',
  ]
  mkdirSync(join(folder, leftBehind))

  install(first)
  makeOld(first)
  // The list still names the first file, so this build sets its time to now. The hour therefore
  // counts from the replacement of a part.
  install(second)
  install(third)
  const isThere = (file: string) => existsSync(join(folder, file))
  expect([first, second, third, leftBehind].filter(isThere)).toHaveLength(4)

  // The list now names only the third file, so nothing renews the first. The second stays because
  // its time is recent.
  makeOld(first)
  makeOld(leftBehind)
  install(third)
  expect([first, second, third, leftBehind].filter(isThere)).toEqual([second, third])
})
