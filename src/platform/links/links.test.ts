/*
 * Follows links from the registration to the listener. The first test runs a real application in
 * its own process and opens links through `xdg-open`. The application appends what it receives to
 * a notes file, and the test waits for a number of notes before it reads them by position. The
 * other tests call the functions directly, with stubbed variables and temporary folders where
 * files are written.
 */
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import type { LogWriter } from '#shared/types/log.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { registryCommands, variablesOfRun } from './link-registration.ts'
import { type LinkListener, openLinks } from './links.ts'

const SCHEMES = ['vedovud', 'vedovud-email']
/**
 * The application's script lies in a temporary folder, from which relative imports would not find
 * these modules. So each gets its full address, quoted as a string literal.
 */
const moduleAt = (name: string) => JSON.stringify(import.meta.resolve(name))

/**
 * An application that writes what it receives into a file of its data folder, and registers itself when it is told to.
 */
const APPLICATION = `
import { appendFileSync } from 'node:fs'
import { registerLinks, variablesOfRun } from ${moduleAt('./link-registration.ts')}
import { openLinks } from ${moduleAt('./links.ts')}
import { claimInstance } from ${moduleAt('../process/single-instance.ts')}

const schemes = ${JSON.stringify(SCHEMES)}
const userDataFolder = process.env.VEDOVUD_USER_DATA_DIR
const note = line => appendFileSync(userDataFolder + '/notes', JSON.stringify(line) + '\\n')
const log = { warn: note }
const links = openLinks(schemes, log)
const words = process.argv.slice(2)
const onLaterStart = words => links.receive(words, { startedTheApplication: false })
const instance = await claimInstance({ userDataFolder, arguments: words, onLaterStart })
if (!instance) process.exit(0)
links.receive(words, { startedTheApplication: true })
links.onLink((link, { startedTheApplication }) => note([startedTheApplication, link]))
if (words[0] === 'register') {
  const facts = { userDataFolder, homeFolder: userDataFolder }
  const command = [process.execPath, process.argv[1]]
  const variables = variablesOfRun(process.env)
  note(await registerLinks({ applicationName: 'Vedovud', schemes, command, variables, facts }, log))
}
note(process.pid)
setInterval(() => {}, 1000)`

/**
 * Gives the application a home of its own, so that registering it leaves the choices of the user
 * who runs the tests alone. The apostrophe and the blanks in the script's name must survive the
 * quoting of the start script.
 */
const startWorld = (dataFolderName: string, desktop: string) => {
  const folder = temporaryFolder()
  const userDataFolder = join(folder, dataFolderName)
  const script = join(folder, "the application's script.mjs")
  mkdirSync(userDataFolder, { recursive: true })
  writeFileSync(script, APPLICATION)
  const home = { HOME: folder, XDG_DATA_HOME: join(folder, 'share'), XDG_CONFIG_HOME: join(folder, 'config') }
  const env = {
    PATH: process.env.PATH,
    DISPLAY: ':none',
    BROWSER: 'false',
    XDG_CURRENT_DESKTOP: desktop,
    ...home,
  }
  // Returns an empty list until the first note is written, so that a test can ask before the
  // application is up.
  const notes = (): unknown[] => {
    const file = join(userDataFolder, 'notes')
    return existsSync(file)
      ? readFileSync(file, 'utf8')
          .trim()
          .split('\n')
          .map(line => JSON.parse(line))
      : []
  }
  // A second application adds its process ID to the same file, so the last number belongs to the
  // latest one.
  const runningPid = () => Number(notes().findLast(note => typeof note === 'number'))
  // The ID is looked up at the end, because the application that was started first may have been
  // replaced by then.
  afterUse(() => process.kill(runningPid(), 'SIGKILL'))
  return {
    notes,
    runningPid,
    // The process keeps running, so nothing waits for it to end; its notes tell when it is ready.
    // `variablesOfRun` lets the data folder into the start script, but not the session.
    register: () => {
      const run = { ...env, VEDOVUD_USER_DATA_DIR: userDataFolder, VEDOVUD_SESSION_ID: 'secret' }
      execFile(process.execPath, [script, 'register'], { env: run })
    },
    /** Opens a link without the variables of the run, as the desktop would. */
    open: (link: string) => execFile('xdg-open', [link], { env }),
  }
}

// Each desktop reads the registration with its own program.
test.each([
  ['a plain desktop', 'data', ''],
  ['GNOME', "Anna's $HOME data", 'GNOME'],
])(
  '%s delivers a link once, whether the application is running or not',
  async (_, dataFolderName, desktop) => {
    const world = startWorld(dataFolderName, desktop)
    world.register()
    // The two notes are the result of the registration and the process ID.
    await waitFor('the registration', () => world.notes().length === 2)
    const first = world.runningPid()
    expect(world.notes()).toEqual([true, first])

    // Blanks as escapes, `$(…)`, backticks and both kinds of quotes would change if a shell on the
    // way evaluated the link. It must arrive character for character.
    const callback = 'vedovud://auth/callback?code=a%20b&state=$(touch%20/tmp/x);`id`&quote=\'"'
    world.open(callback)
    // The start that the desktop makes hands its link over and exits before it notes a process ID,
    // so only one note is added.
    await waitFor('the link', () => world.notes().length === 3)
    expect(world.notes()[2]).toEqual([false, callback])

    process.kill(first, 'SIGKILL')
    // A link opened before the process is gone could still be meant for the old application.
    await waitFor('its end', () => !existsSync(`/proc/${first}`))
    world.open('vedovud-email://anna%40mail.example/42')
    // The new application notes the link, which has waited for the listener, and then its process
    // ID: three earlier notes and two new ones make five.
    await waitFor('the second application', () => world.notes().length === 5)
    expect(world.runningPid()).not.toBe(first)
    expect(world.notes()[3]).toEqual([true, 'vedovud-email://anna%40mail.example/42'])
  },
)

/**
 * Offers a registration within the test's own process. `PATH` holds nothing but an `xdg-mime` that
 * does nothing, so `update-desktop-database` cannot be found and the cache is never renewed.
 */
const openPlainDesktop = () => {
  const [programs, folder] = [temporaryFolder(), temporaryFolder()]
  writeFileSync(join(programs, 'xdg-mime'), '#!/bin/sh\n', { mode: 0o700 })
  vi.stubEnv('PATH', programs)
  vi.stubEnv('XDG_DATA_HOME', folder)
  afterUse(() => vi.unstubAllEnvs())
  const facts = { homeFolder: folder, userDataFolder: folder }
  const registration = { applicationName: 'Vedovud', schemes: SCHEMES, variables: {}, facts }
  return {
    async register() {
      // Imported at the call, so that a test that has reset the modules gets a fresh one that
      // looks at the stubbed display.
      const { registerLinks } = await import('./link-registration.ts')
      return registerLinks({ ...registration, command: ['vedovud'] }, console)
    },
    readEntry: () => readFileSync(join(folder, 'applications/vedovud.desktop'), 'utf8'),
    readScript: () => readFileSync(join(folder, 'open-link'), 'utf8'),
  }
}

test.each([
  ['X11', { DISPLAY: ':7', WAYLAND_DISPLAY: undefined }, 'Vedovud'],
  [
    'Wayland',
    { DISPLAY: undefined, WAYLAND_DISPLAY: 'wayland-7' },
    'chrome-interface.vedovud.localhost__begin-Default',
  ],
])(
  'registers with an icon and the window class on %s, even if no cache of desktop entries can be built',
  async (_, display, windowClass) => {
    for (const [name, value] of Object.entries({ ...display, VEDOVUD_HEADLESS: undefined }))
      vi.stubEnv(name, value)
    // The window system is found out only once.
    vi.resetModules()
    const { register, readEntry } = openPlainDesktop()
    expect(await register()).toBe(true)
    expect(readEntry()).toMatch(/^Icon=\/.+\.svg$/m)
    expect(readEntry()).toContain(`StartupWMClass=${windowClass}\n`)
  },
)

test('a link works also while the application renews its registration at its start', async () => {
  const { register, readEntry, readScript } = openPlainDesktop()
  await register()
  const whole = [readEntry(), readScript()]
  let renewals = 0
  // Runs beside the loop below, which reads both files between the steps of a renewal. A file that
  // was missing or half written for a moment would make a read throw or differ from `whole`.
  const renewing = (async () => {
    for (; renewals < 10; renewals++) await register()
  })()
  try {
    while (renewals < 10) {
      expect([readEntry(), readScript()]).toEqual(whole)
      await nextTurn()
    }
  } finally {
    // Also waits when an expectation has failed, so that no renewal goes on writing after the
    // test.
    await renewing
  }
})

test('accepts only links of its schemes, keeps them for the listener, and logs no content of refused ones', () => {
  const lines: string[] = []
  const warn: LogWriter = (...words) => void lines.push(toLogLine(...words))
  const links = openLinks(SCHEMES, { debug: warn, info: warn, warn, error: warn })
  const received: Parameters<LinkListener>[] = []
  const isStart = { startedTheApplication: true }
  // Only the first word is a link: schemes match in any case, but the colon must follow directly,
  // which rules out `vedovud-other:x`. No listener is set yet, so the link has to wait.
  links.receive(['--flag', 'VEDOVUD://one', 'https://vedovud:80', 'vedovud-other:x'], isStart)
  links.onLink((...link) => received.push(link))
  // The first exceeds the limit of 131,072 characters, the second contains a line break.
  const refused = [
    `vedovud://auth?code=secret${'x'.repeat(1_000_000)}`,
    'vedovud://auth?code=secret\n[Forged] line',
  ]
  links.receive([...refused, 'vedovud://two'], { startedTheApplication: false })
  expect(received).toEqual([
    ['VEDOVUD://one', isStart],
    ['vedovud://two', { startedTheApplication: false }],
  ])
  // One warning for each refused link; words that are no links are passed over silently.
  expect(lines).toHaveLength(2)
  expect(lines.join()).not.toMatch(/secret|Forged/)
})

test('a registration contains the settings of the run, but no session and no key', () => {
  const run = { APP_ENV: 'localhost', VEDOVUD_DEV: '1', VEDOVUD_PLATFORM_PORT: '5000' }
  // These names come close to the permitted ones. `VEDOVUD_SESSION_ID_OVERRIDE` shows that a
  // session is recognized even if more follows its name.
  const others = {
    HOME: '/home/anna',
    VEDOVUD_SESSION_ID: 's',
    VEDOVUD_SESSION_ID_OVERRIDE: 's',
    VEDOVUD_MODEL_KEY: 'k',
    VIRIRORO_SESSION_ID: 's',
  }
  expect(variablesOfRun({ ...run, ...others, VEDOVUD_UNSET: undefined })).toEqual(run)
})

test('registers a program with blanks in its path on Windows', () => {
  const commands = registryCommands({
    schemes: ['vedovud'],
    command: ['C:\\Program Files\\Vedovud\\vedovud.exe'],
  })
  // The last of the three commands for a scheme sets what Windows runs. Program and link are
  // quoted separately, so the blank in the path does not split it.
  expect(commands.at(-1)).toEqual([
    ...['add', 'HKCU\\Software\\Classes\\vedovud\\shell\\open\\command', '/ve', '/d'],
    ...['"C:\\Program Files\\Vedovud\\vedovud.exe" "%1"', '/f'],
  ])
})
