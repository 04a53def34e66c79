/*
 * Checks `createShell` by letting it start real programs and reading what reached them.
 * `openWorld` writes a script, names it as the browser in the environment that started programs
 * inherit, and returns what the script noted and what was logged. By default its session bus
 * cannot be reached; the test that needs a file manager passes the address of a private bus.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test, vi } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import type { LogWriter } from '#shared/types/log.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { openMessageBus } from './message-bus.ts'
import { createShell, type ShellOptions } from './shell.ts'

/** Opens a machine whose browser is a program that writes each of its arguments on a line. */
const openWorld = (
  busAddress = 'unix:path=/nowhere',
  system: Pick<ShellOptions, 'platform' | 'ask'> = {},
) => {
  const folder = temporaryFolder()
  const browser = join(folder, 'browser')
  const notes = join(folder, 'notes')
  // `printf` repeats its format for each argument, so an address split in two would give two
  // lines. `>>` keeps the notes of earlier calls.
  writeFileSync(browser, `#!/bin/sh\nprintf '%s\\n' "$@" >> "${notes}"\n`)
  chmodSync(browser, 0o755)
  // With no desktop and no display named, `xdg-open` turns to the program in `BROWSER`.
  for (const [name, value] of Object.entries({
    BROWSER: browser,
    HOME: folder,
    DISPLAY: '',
    XDG_CURRENT_DESKTOP: '',
  }))
    vi.stubEnv(name, value)
  afterUse(() => vi.unstubAllEnvs())
  const lines: string[] = []
  const note: LogWriter = (...words) => void lines.push(toLogLine(...words))
  const sessionBus = openMessageBus({ busAddress })
  afterUse(() => sessionBus.close())
  const log = { debug: note, info: note, warn: note, error: note }
  const shell = createShell({ sessionBus, log, ...system })
  return {
    folder,
    lines,
    shell,
    opened: () => (existsSync(notes) ? readFileSync(notes, 'utf8') : ''),
  }
}

test('passes an address to the browser unchanged, and runs no command in it', async () => {
  const { folder, shell, opened } = openWorld()
  const mark = join(folder, 'mark')
  // A shell would turn `${IFS}` into white space, so the command works without a space, which the
  // URL parser would encode.
  const command = `touch\${IFS}${mark}`
  const address = `https://viriroro.example/a?b=1&c=$(${command})\`${command}\`;'|${command}'#%22x`
  await shell.openAddress(address)
  await shell.openAddress('MAILTO:anna@mail.example?subject=a%20b')
  // The parser writes the protocol in small letters but leaves `%20` as it is.
  expect(opened()).toBe(`${new URL(address).href}\nmailto:anna@mail.example?subject=a%20b\n`)
  expect(existsSync(mark)).toBe(false)
})

// The addresses fail at different checks: a protocol outside the list, a text that is no URL, a
// control character, or more than 32,000 characters. Those with a control character or too great a
// length are never parsed, so no protocol is known for the log.
test.each([
  'file:///etc/passwd',
  'javascript:alert(1)',
  'vedovud://auth/callback?code=secret',
  '/etc/passwd',
  '--help',
  ' \nfile:///etc/passwd',
  '\\\\server\\share\\run.exe',
  'https://viriroro.example/\r\n--new-window',
  `https://viriroro.example/${'x'.repeat(1_000_000)}`,
  `data:text/html,${'x'.repeat(1_000_000)}`,
])('refuses to open %.40s, with one short line in the log', async address => {
  const { lines, shell, opened } = openWorld()
  await expect(shell.openAddress(address)).rejects.toThrow('not opened')
  expect(opened()).toBe('')
  expect(lines).toEqual([
    expect.stringMatching(/^\[Shell\] Refused to open an address protocol:\S+ length:\d+$/),
  ])
})

test('fails when no program can open the address', async () => {
  const { folder, shell } = openWorld()
  // `false` is a program that does nothing but end with a failure.
  vi.stubEnv('BROWSER', 'false')
  await expect(shell.openAddress('https://viriroro.example')).rejects.toThrow('xdg-open failed')
  await expect(shell.openFile(join(folder, 'missing.pdf'))).rejects.toThrow('xdg-open failed')
  await expect(shell.openFile('--version')).rejects.toThrow('full path')
})

test('fails on Windows when no program opens meetings, so that the browser can join instead', async () => {
  // An empty answer means that the registry has no such key. With an answer the code goes on to
  // `rundll32`, which cannot start here, and the error names it.
  const openMeeting = (registered: string) =>
    openWorld(undefined, { platform: 'win32', ask: async () => registered }).shell.openAddress('msteams:/l/x')
  await expect(openMeeting('')).rejects.toThrow('No program opens this address')
  await expect(openMeeting('HKEY_CLASSES_ROOT\\msteams')).rejects.toThrow('rundll32')
})

test('shows a file in its folder', async () => {
  const bus = await startPrivateBus()
  const { folder, shell, opened } = openWorld(bus.address)
  const file = join(folder, "Anna's $(file) 100%.pdf")
  mkdirSync(join(folder, 'inner'))
  // No file manager is on the bus yet, so the folder is opened instead.
  await shell.showInFolder(join(folder, 'inner', 'a.pdf'))
  expect(opened()).toBe(`${join(folder, 'inner')}\n`)

  const shown: unknown[] = []
  await bus.offerService('org.freedesktop.FileManager1', {
    ShowItems: (addresses: string[]) => {
      shown.push(...addresses)
      return ['']
    },
  })
  await shell.showInFolder(file)
  expect(shown).toEqual([pathToFileURL(file).href])
})
