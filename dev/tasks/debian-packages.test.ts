/*
 * Runs `installDebianPackages` in a child Node process whose PATH begins with a folder of fake
 * Debian tools, so that nothing is really installed.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'

/**
 * The child claims to be root, because for other users the function only reports a command and
 * never calls apt-get.
 */
const SCRIPT = `
  process.getuid = () => 0
  const { installDebianPackages } = await import(${JSON.stringify(new URL('debian-packages.mjs', import.meta.url))})
  installDebianPackages({ isMust: true, packages: ['chromium', 'dbus', 'xdg-utils'] })`

test.each([
  ['Debian', 'chromium', 'chromium xdg-utils'],
  ['Ubuntu, whose Chromium is a snap,', 'chromium-browser', 'xdg-utils'],
])('%s gets the packages that it offers', (_, offered, installed) => {
  const folder = temporaryFolder()
  const write = (name: string, script: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}`, { mode: 0o755 })
  write('dpkg-query', 'echo "ii  dbus  1.14  amd64"')
  // `$2` is the name after `policy`. On the Ubuntu row only `chromium-browser` has a candidate, so
  // `chromium` is dropped and `xdg-utils` remains.
  write('apt-cache', `[ "$2" = ${offered} ] && echo "  Candidate: 156.0" || echo "  Candidate: (none)"`)
  write('apt-get', `echo "$@" >> '${folder}/calls'`)
  const env = { ...process.env, PATH: `${folder}:${process.env.PATH}` }
  execFileSync(process.execPath, ['--input-type=module', '--eval', SCRIPT], { env })
  expect(readFileSync(join(folder, 'calls'), 'utf8')).toBe(
    `update\ninstall --yes --no-install-recommends ${installed}\n`,
  )
})
