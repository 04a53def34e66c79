/*
 * Registers the application for a link scheme and removes it again, with temporary folders as its
 * home and short scripts in place of the desktop's programs. The list of choices must end without
 * the application's line.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { registerLinks, unregisterLinks } from './link-registration.ts'

test('links are registered and removed even if the cache of desktop entries is read-only, and other programs’ entries stay', async () => {
  const [programs, folder] = [temporaryFolder(), temporaryFolder()]
  writeFileSync(join(programs, 'xdg-mime'), '#!/bin/sh\n', { mode: 0o700 })
  // This exit code makes `run` reject. `renewEntryCache` swallows that; otherwise `registerLinks`
  // would return false.
  writeFileSync(join(programs, 'update-desktop-database'), '#!/bin/sh\nexit 1\n', { mode: 0o700 })
  for (const [name, value] of Object.entries({
    PATH: programs,
    XDG_DATA_HOME: folder,
    XDG_CONFIG_HOME: folder,
  }))
    vi.stubEnv(name, value)
  afterUse(() => vi.unstubAllEnvs())
  const choices = join(folder, 'mimeapps.list')
  const others = '[Default Applications]\nx-scheme-handler/mailto=other.desktop;\n'
  // The removal drops one final semicolon before it compares whole lines, so this line goes and
  // the one for mailto stays.
  writeFileSync(choices, `${others}x-scheme-handler/vedovud=vedovud.desktop;\n`)

  const facts = { homeFolder: folder, userDataFolder: folder }
  const own = { applicationName: 'Vedovud', schemes: ['vedovud'], facts }
  expect(await registerLinks({ ...own, command: ['vedovud'], variables: {} }, console)).toBe(true)
  await unregisterLinks(own)
  expect(readFileSync(choices, 'utf8')).toBe(others)
})
