/*
 * Checks how the main window behaves around its page: crashes, failed loads, closing, position,
 * links to new windows, and the hand-over from a second start. Each test starts its own
 * application and uses the heading as the sign that the page is up. Several tests end the process
 * and start it again on the same data, so what they expect must have reached the disk by then. The
 * browser's debugging protocol serves where a test must block requests or move the window from
 * outside the page.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { handOverToRunning } from '#platform/process/single-instance.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { crashPage } from './support/app/crash-page.ts'
import { startApp } from './support/app/start-app.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge
declare const localStorage: { getItem(key: string): string | null; setItem(key: string, value: string): void }
declare const document: {
  createElement(name: string): { click(): void }
  body: { append(element: unknown): void }
}
declare const open: (address: string) => unknown
declare const outerWidth: number
declare const outerHeight: number
declare const screenX: number
declare const screenY: number

const heading = (page: Page) => page.getByRole('heading', { name: 'Vedovud' })

test('a page that crashes comes back and learns of it once', async () => {
  const app = await startApp()
  await heading(app.page()).waitFor()
  const readNotice = () => app.page().evaluate(() => vedovudBridge.crash.consumePendingNotice())
  expect(await readNotice()).toBeNull()
  // The second round shows that the count outlives the page: it goes from 1 to 2. Reading a notice
  // uses it up, so the read straight after it gives null.
  for (const crashCount of [1, 2]) {
    await crashPage(app)
    await heading(app.page()).waitFor()
    expect(await readNotice()).toMatchObject({ reason: expect.any(String), crashCount })
    expect(await readNotice()).toBeNull()
  }
})

test('a page whose script could not be read is loaded again by itself', async () => {
  const app = await startApp()
  const page = app.page()
  await heading(page).waitFor()
  const devtools = await page.context().newCDPSession(page)
  // Each call replaces the list of blocked patterns, so `block()` without arguments sends an empty
  // list and lifts the block.
  const block = (...urls: string[]) => devtools.send('Network.setBlockedURLs', { urls })
  await devtools.send('Network.enable')
  await block('*/assets/start-*')
  // Listens before the reload is ordered, since the failure could otherwise pass unnoticed.
  const failure = page.waitForEvent('requestfailed', request => request.url().includes('/assets/start-'))
  // With `void`, the function returns at once and does not wait for an answer that the reload may
  // cut off.
  await page.evaluate(() => void vedovudBridge.window.reload())
  await failure
  // The block is lifted only after the script has failed. Nothing in the test loads the page again
  // after that, so the heading can come only from the application's own new attempt.
  await block()
  await heading(page).waitFor()
})

test('text that is being typed when the window closes is there after the next start', async () => {
  const app = await startApp()
  const pressCloseButton = async () => {
    // Without a listener, Playwright would confirm for the user that the page may close.
    app.page().on('dialog', () => undefined)
    // This option runs the page's handlers for leaving, which a plain `close()` skips.
    await app.page().close({ runBeforeUnload: true })
  }
  const closings = [
    pressCloseButton,
    () => app.page().evaluate(() => void vedovudBridge.window.close()),
    () => app.process().quit(),
  ]
  // Every way of closing gets its own text, from "draft 0" to "draft 2", so a value left by the
  // round before cannot pass for the new one.
  for (const [number, close] of closings.entries()) {
    await heading(app.page()).waitFor()
    await app.page().evaluate(text => {
      vedovudBridge.app.registerQuitDraftFlush(async () => {
        // The pause makes the flush outlast the order to close. An application that did not wait
        // for it would end before the text is stored.
        await new Promise(resolve => setTimeout(resolve, 100))
        localStorage.setItem('draft', text)
      })
    }, `draft ${number}`)
    await close()
    // Waits for the end of the process, so that the next start does not meet the old one.
    expect(await app.process().exitCode).toBe(0)
    await app.startAgain()
    expect(await app.page().evaluate(() => localStorage.getItem('draft'))).toBe(`draft ${number}`)
  }
})

test('the window opens where it last was, also when it was maximised', async () => {
  const app = await startApp()
  const isMaximized = () => app.page().evaluate(() => vedovudBridge.window.isMaximized())
  // Reads the file and not the running application, because the file is what the next start has to
  // go by. It is polled, as it may be written some time after the move.
  const saved = () =>
    JSON.parse(readFileSync(join(app.userDataFolder, 'user-config.json'), 'utf8')).windowBounds
  await heading(app.page()).waitFor()
  const devtools = await app.page().context().newCDPSession(app.page())
  const { windowId } = await devtools.send('Browser.getWindowForTarget')
  const bounds = { left: 40, top: 30, width: 1250, height: 820 }
  await devtools.send('Browser.setWindowBounds', { windowId, bounds })
  await expect.poll(saved).toEqual({ x: 40, y: 30, width: 1250, height: 820, maximized: false })
  // Killing leaves no time for a last save, so the next start depends on what was saved while the
  // window was open.
  await app.process().kill()

  /** Returns the window's position, and what its page knows of it. */
  const places = async () => {
    // Opens a session for each call and detaches it, as polling would otherwise pile them up.
    const session = await app.page().context().newCDPSession(app.page())
    const { left, top, width, height } = (await session.send('Browser.getWindowForTarget')).bounds
    await session.detach()
    const page = await app.page().evaluate(() => [screenX, screenY, outerWidth, outerHeight].join())
    return { window: [left, top, width, height].join(), page }
  }
  const asBefore = { window: '40,30,1250,820', page: '40,30,1250,820' }
  await app.startAgain()
  await heading(app.page()).waitFor()
  await expect.poll(places).toEqual(asBefore)
  expect(await isMaximized()).toBe(false)
  await app.page().evaluate(() => vedovudBridge.window.toggleMaximize())
  // Quits while maximised, so the next start must know both that state and the bounds from before
  // it.
  await app.process().quit()

  await app.startAgain()
  await heading(app.page()).waitFor()
  await expect.poll(isMaximized).toBe(true)
  await app.page().evaluate(() => vedovudBridge.window.toggleMaximize())
  // Leaving the maximised state must lead back to 40,30,1250,820. This would fail if the maximised
  // size had replaced the saved bounds.
  await expect.poll(places).toEqual(asBefore)
})

test('a link that opens a new window opens in the browser if it leads to the web, otherwise not at all', async () => {
  const programs = temporaryFolder()
  const openedFile = join(programs, 'opened')
  const script = `#!/bin/sh\necho "$1" >> ${openedFile}\n`
  // Takes the place of the system's opener, because its folder comes first in PATH. It must be
  // executable, and it adds each address as a line to the file.
  writeFileSync(join(programs, 'xdg-open'), script, { mode: 0o755 })
  const app = await startApp({ environment: { PATH: `${programs}:${process.env.PATH}` } })
  await heading(app.page()).waitFor()
  await app.page().evaluate(() => {
    const addresses = [
      'mailto:anna@example.com',
      'javascript:alert(1)',
      'file:///etc/passwd',
      'HTTPS://example.com/a',
    ]
    for (const address of addresses) {
      const link = document.createElement('a')
      Object.assign(link, { href: address, target: '_blank' })
      document.body.append(link)
      link.click()
    }
    // Comes last on purpose: once it has been recorded, the addresses before it have had their
    // turn as well.
    open('http://example.com/last')
  })
  const opened = () => readFileSync(openedFile, 'utf8').trim().split('\n')
  // Each address is recorded by a separate process, and the last one can be faster.
  await waitFor('two addresses', () => opened().length > 1)
  // Sorted, because the order of the records can vary. The address given as "HTTPS:" arrives in
  // lower case, and the mail, script and file addresses are missing.
  expect(opened().sort()).toEqual(['http://example.com/last', 'https://example.com/a'])
  expect(app.process().windows()).toHaveLength(1)
})

test('an application that cannot update itself in its folder offers to move when its window shows', async () => {
  const app = await startApp({ environment: { VEDOVUD_DEV_FORCE_READONLY_VOLUME: '1' } })
  await app.page().getByRole('button', { name: 'Move', exact: true }).waitFor()
})

test('`npm start` finds the running application, and none after its end', async () => {
  const app = await startApp()
  const raise = () => handOverToRunning({ userDataFolder: app.userDataFolder, arguments: [] })
  expect(await raise()).toBe(true)
  // The process is killed and does not quit, so whatever it leaves in the folder must not pass for
  // a running application.
  await app.process().kill()
  expect(await raise()).toBe(false)
})
