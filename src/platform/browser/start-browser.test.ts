/*
 * Runs `startBrowser` against real browsers and against small scripts that pose as browsers, and
 * judges the result from outside: by the system's process list, the protocol's answers and the
 * titles of pages. The environment is read anew at each start, so a test steers the search and the
 * display by changing variables before it calls `start`. That helper also registers `close`, so a
 * test that fails midway leaves no browser behind.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { pathToFileURL } from 'node:url'
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { findBrowser } from './find-browser.ts'
import { startBrowser } from './start-browser.ts'

process.env.VEDOVUD_HEADLESS = '1'

/**
 * With `--eval` the first extra argument is `process.argv[1]`, here the folder. The page objects
 * to being closed, and the browser must end all the same. The word is printed only after the
 * window was requested, which tells the test when to kill.
 */
const START = `
  const { startBrowser } = await import(${JSON.stringify(join(import.meta.dirname, 'start-browser.ts'))})
  const browser = await startBrowser(process.argv[1])
  await browser.openWindow('data:text/html,<script>onbeforeunload = event => event.preventDefault()</script>')
  console.log('open')`

/** Lists the processes that still run. Dead ones may still wait for the system to collect them. */
const processesOf = (folder: string): readonly string[] =>
  execFileSync('ps', ['-Aww', '-o', 'stat=,args='], { encoding: 'utf8' })
    .split('\n')
    .filter(line => line.includes(folder) && line.includes('--type=') && !line.startsWith('Z'))

const start = async (folder: string) => {
  const browser = await startBrowser(folder)
  afterUse(browser.close)
  return browser
}

test('the browser ends when the main process is killed, and a new one starts at once with the same folder', async () => {
  const folder = temporaryFolder()
  const main = spawn(process.execPath, ['--input-type=module', '--eval', START, folder], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  await once(main.stdout, 'data')
  // Shows that the filter finds this browser's processes, without which the empty list at the end
  // would prove nothing.
  expect(processesOf(folder)).not.toEqual([])
  main.kill('SIGKILL')

  // The killed process could not run `close`, so its browser may still hold the profile. A start
  // that then exits with code 0 or 21 is repeated after 200 ms.
  const next = await start(folder)
  await next.close()
  await waitFor('the browsers to end', () => processesOf(folder).length === 0)
})

test('a browser that hangs is ended too', async () => {
  const folder = temporaryFolder()
  const { session, close } = await start(folder)
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  const main = processInfo.find(({ type }) => type === 'browser')
  if (!main) throw new Error('The browser does not name its main process')
  process.kill(main.id, 'SIGSTOP')
  // The stopped process cannot answer `Browser.close`, so this takes the full ten seconds of the
  // limit before the browser is ended by force.
  await close()
  await waitFor('the browser to end', () => processesOf(folder).length === 0)
})

test.runIf(process.platform === 'linux')(
  'with a display, each window opens in the running browser',
  async () => {
    // Xvfb picks a free display and writes its number to descriptor 3 when it is ready, so the
    // first data gives both the name and the moment to go on.
    const screen = spawn('Xvfb', ['-displayfd', '3'], { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
    afterUse(() => screen.kill())
    const [display] = await once(screen.stdio[3] as Readable, 'data')
    vi.stubEnv('DISPLAY', `:${String(display).trim()}`)
    vi.stubEnv('VEDOVUD_HEADLESS', '')
    afterUse(() => vi.unstubAllEnvs())

    const { session, openWindow } = await start(temporaryFolder())
    const addresses = ['data:text/html,first', 'data:text/html,second']
    for (const address of addresses) await openWindow(address)
    const pages = await waitFor('both windows', async () => {
      const { targetInfos } = await session.send('Target.getTargets')
      const found = addresses.flatMap(address => targetInfos.filter(({ url }) => url === address))
      return found.length === 2 && found
    })
    const windows = await Promise.all(
      pages.map(({ targetId }) => session.send('Browser.getWindowForTarget', { targetId })),
    )
    // Two tabs of one window would share an id and leave a set of one.
    expect(new Set(windows.map(({ windowId }) => windowId)).size).toBe(2)
  },
)

test.runIf(process.platform === 'linux')(
  'keeps the data of pages also in a folder with an accent in its name when the system’s locale is not installed',
  async () => {
    vi.stubEnv('LC_ALL', 'xx_XX.UTF-8')
    afterUse(() => vi.unstubAllEnvs())
    const folder = join(temporaryFolder(), 'Zoë')
    mkdirSync(folder)
    const page = join(temporaryFolder(), 'page.html')
    // The first visit shows 1. The next shows 2 only if the storage outlasted the browser; if it
    // is lost, each visit shows 1 and the poll runs out.
    writeFileSync(
      page,
      '<script>document.title = localStorage.visits = 1 + Number(localStorage.visits ?? 0)</script>',
    )
    const visit = async () => {
      const { session, openWindow, close } = await start(folder)
      await openWindow(pathToFileURL(page).href)
      const title = await waitFor('the title', async () => {
        const { targetInfos } = await session.send('Target.getTargets')
        return targetInfos.map(target => target.title).find(text => /^\d+$/.test(text))
      })
      await close()
      return Number(title)
    }
    // A browser that ends at once may lose what the page has just noted.
    await expect.poll(visit, { timeout: 60_000 }).toBeGreaterThan(1)
  },
)

test('starts despite a lock that was left behind under another host name', async () => {
  const folder = temporaryFolder()
  mkdirSync(join(folder, 'browser'))
  symlinkSync('elsewhere-4711', join(folder, 'browser', 'SingletonLock'))
  expect((await start(folder)).version).toMatch(/^\w+\/\d+/)
})

test.runIf(process.platform === 'linux')('skips snaps and browsers that are too old', async () => {
  const folder = temporaryFolder()
  const write = (name: string, script: string) => writeFileSync(join(folder, name), script, { mode: 0o755 })
  // If this were started, its code 46 would count as a failed start and give another error than
  // the one expected below.
  write('snap', '#!/bin/sh\nexit 46')
  symlinkSync('snap', join(folder, 'chromium'))
  write('chromium-browser', '#!/bin/sh\nexec /snap/bin/chromium "$@"')
  // The path of Node may have a blank, which would end it in the first line of a script.
  symlinkSync(process.execPath, join(folder, 'node'))
  // Speaks the protocol as a browser does, reading from descriptor 3 and writing to 4, with a zero
  // byte after each message. It reports version 143, one below the oldest accepted, so it is told
  // to close and the search goes on.
  write(
    'google-chrome',
    `#!${join(folder, 'node')}
    const { createReadStream, writeSync } = require('node:fs')
    createReadStream(null, { fd: 3 }).on('data', bytes => {
      const { id, method } = JSON.parse(String(bytes).split('\\0')[0])
      if (method === 'Browser.close') process.exit()
      writeSync(4, JSON.stringify({ id, result: { product: 'Chrome/143.0.1.2' } }) + '\\0')
    })`,
  )
  // Both are taken before `PATH` is replaced, after which only the scripts could be found.
  const usualPath = process.env.PATH
  const installed = findBrowser()
  vi.stubEnv('PATH', folder)
  afterUse(() => vi.unstubAllEnvs())
  await expect(startBrowser(temporaryFolder())).rejects.toThrow('No browser was found that can draw')

  // This name comes last in the search, so the others are passed over first. `exec` lets the real
  // browser keep the script's process id and pipes.
  write('microsoft-edge', `#!/bin/sh\nPATH='${usualPath}' exec '${installed}' "$@"`)
  expect((await start(temporaryFolder())).version).toMatch(/^\w+\/\d+/)
})

test('a browser that cannot start says why', async () => {
  // A missing file and a folder both fail `isProgram`, and a browser named in the variable is not
  // replaced by one found elsewhere.
  for (const noProgram of ['/nowhere/chromium', temporaryFolder()]) {
    process.env.VEDOVUD_BROWSER = noProgram
    await expect(startBrowser(temporaryFolder())).rejects.toThrow('or name one in VEDOVUD_BROWSER')
  }
  // Node is a program, so it is started, but it rejects the browser's flags. Its exit code does
  // not mean a profile in use, so the error comes at once, with Node's own words.
  process.env.VEDOVUD_BROWSER = process.execPath
  await expect(startBrowser(temporaryFolder())).rejects.toThrow(/did not start: .*bad option/)
  delete process.env.VEDOVUD_BROWSER
})
