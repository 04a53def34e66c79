/*
 * Quits and window closes are tested while pages, requests or uploads hang, and while something
 * typed is not stored yet. The first test calls the flush directly on a runtime with pages of its
 * own, then opens a second runtime on the same data folder to read what was kept. The other two
 * drive the whole application and judge it by its exit code, the processes left and its temporary
 * folder. Nearly everything that hangs is set up after the start, because the start itself needs
 * answers.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { pageReceivers } from '#main/app/bridge/page-receivers.ts'
import { answerPageCalls } from '#main/app/bridge/registrar.ts'
import { flushDraftsForQuit } from '#main/app/lifecycle/quit.ts'
import { contentSecurityPolicy } from '#main/app/security/content-policy.ts'
import { buildFolder } from '#main/app/windows/build-folder.ts'
import { listProcessIds } from '#platform/process/process-ids.ts'
import { openWindowRuntime } from '#platform/window-runtime.ts'
import { afterUse } from './support/after-use.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { startStopwatch } from './support/stopwatch.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

/** The drafts get three seconds. Waiting for the hanging page would take forever. */
const QUIT_LIMIT_MS = 20_000

/**
 * The real bridge is put into the test pages as text, so they register their flush through the
 * same calls as the application's pages.
 */
const bridgeScript = readFileSync(join(buildFolder, 'bridge/window-bridge.js'), 'utf8')

/** Opens windows with pages that the test provides, and receives their messages. */
const openWindows = async (userDataFolder: string) => {
  // Resolved by the first message on the channel "tell", which is how a test page hands a value
  // back to the test.
  const heard = Promise.withResolvers<unknown>()
  const log = { ...console, debug: () => undefined }
  const { call, send } = answerPageCalls({}, pageReceivers, log)
  const runtime = await openWindowRuntime({
    userDataFolder,
    contentSecurityPolicy,
    log,
    schemes: {},
    uiFolder: join(buildFolder, 'ui'),
    calls: {
      call,
      // Takes "tell" out of the stream and passes the rest to the real receivers, which the
      // answers to a flush need.
      send: (window, channel, args) =>
        channel === 'tell' ? heard.resolve(args[0]) : send(window, channel, args),
    },
  })
  afterUse(runtime.close)
  return {
    runtime,
    heard: heard.promise,
    // The script runs in the page right after the bridge, so it can use vedovudBridge as well as
    // host.
    open: (script: string) =>
      runtime.openWindow({
        page: '/index.html',
        title: 'Vedovud',
        size: { width: 800, height: 600 },
        pageScript: `host => { (${bridgeScript})(host); ${script} }`,
        startValues: () => ({}),
      }),
  }
}

test('a quit stores what was typed in one window although another one hangs', async () => {
  process.env.VEDOVUD_HEADLESS = '1'
  const folder = temporaryFolder()
  const first = await openWindows(folder)
  const windows = await Promise.all([
    first.open('vedovudBridge.app.registerQuitDraftFlush(() => { for (;;); })'),
    first.open(
      `vedovudBridge.app.registerQuitDraftFlush(() => localStorage.setItem('draft', 'typed just now'))`,
    ),
  ])
  // Both pages must have loaded before the flush, otherwise a callback might not be registered yet
  // and the counts below would differ.
  await Promise.all(windows.map(window => new Promise<void>(resolve => window.on('loaded', resolve))))

  const readElapsedMs = startStopwatch()
  // Reports that nothing is pending, so the result depends on the windows alone.
  const drainMain = async () => ({ pending: 0, timedOut: false })
  const result = await flushDraftsForQuit(first.runtime.windows, drainMain, 'test')
  // Two windows were asked. The one that stored its draft answered, and the one in the endless
  // loop used up the time limit.
  expect(result).toMatchObject({ windows: 2, acked: 1, rendererTimedOut: true })
  for (const window of first.runtime.windows()) void window.close()
  await first.runtime.close()
  expect(readElapsedMs()).toBeLessThan(QUIT_LIMIT_MS)

  // Same folder, new runtime: localStorage gives the text back only if it reached the disk before
  // the first runtime closed.
  const second = await openWindows(folder)
  await second.open(`host.send('tell', [localStorage.getItem('draft')])`)
  expect(await second.heard).toBe('typed just now')
})

/** Lists the processes of the application and its browser, by the data folder in their command lines. */
const listProcesses = (folder: string): readonly string[] =>
  listProcessIds().filter(id => {
    try {
      // A process counts if the folder is in its environment or in its command line, so a child
      // that did not get it as an argument is found too.
      return ['environ', 'cmdline'].some(name => readFileSync(`/proc/${id}/${name}`, 'utf8').includes(folder))
    } catch {
      // A process can end between the listing and the reading, and then its files are gone. It
      // counts as not found.
      return false
    }
  })

test('with a hanging window, server and upload, a quit takes seconds and leaves no process, port or file', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 3 })
  const { app, lines } = screen
  const { button, chips, page } = composeControls(screen)
  const { faults, requests } = app.backend
  const temporary = app.environment.TMPDIR as string

  await lines().first().click()
  await page().keyboard.press('Shift+O')
  const reader = await waitFor('the second window', () => app.process().windows()[1])
  await page().bringToFront()
  await button('New mail').click()

  // A promise that does not settle. With it, each request from here on stays unanswered, however
  // often it is repeated.
  const heldUntil = new Promise(() => undefined)
  for (const method of ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'] as const)
    faults.plan(`${method} /{...path}`, { heldUntil }, Number.POSITIVE_INFINITY)
  // Listens before the clicks, because the event could otherwise pass unnoticed.
  const chooser = page().waitForEvent('filechooser')
  await button('Attach').click()
  await page().getByRole('menuitem', { name: 'This computer' }).click()
  await (await chooser).setFiles({ name: 'Plan.txt', mimeType: 'text/plain', buffer: Buffer.from('Plan') })
  await chips().filter({ hasText: 'Plan.txt' }).waitFor()
  // The upload has now asked for its address and hangs there, so the quit meets it halfway.
  await requests.waitFor('GET /api/get_upload_url')
  // Not awaited, because the loop does not return. The catch takes the error that comes when the
  // window goes away.
  reader.evaluate('for (;;);').catch(() => undefined)

  // Proves that the listing finds the processes. Without this, the empty list after the quit would
  // prove nothing.
  expect(listProcesses(app.userDataFolder).length).toBeGreaterThan(4)
  const readElapsedMs = startStopwatch()
  // Resolves when the browser's port is closed, and fails if the application had to be killed.
  await app.process().quit()
  expect(readElapsedMs()).toBeLessThan(QUIT_LIMIT_MS)
  expect(await app.process().exitCode).toBe(0)
  await waitFor('the last process to end', () => listProcesses(app.userDataFolder).length === 0)
  expect(readdirSync(temporary)).toEqual([])
})

test('closing the window asks about a message that could not be stored, and about nothing else', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { button, page } = composeControls(screen)
  const close = () => page().evaluate('void vedovudBridge.window.close()')
  const question = page().locator('[data-message-box]')

  // The callback reads the page's global variable at each close, so the later change to null takes
  // effect without a new registration.
  await page().evaluate('loss = "draft"; vedovudBridge.app.registerQuitDraftFlush(() => loss)')
  await close()
  await question.getByText('Your draft could not be saved.').waitFor()
  await question.getByRole('button', { name: 'Cancel' }).click()
  await question.waitFor({ state: 'detached' })
  await page().evaluate('loss = null')

  const agent = agentScreen(screen)
  await agent.open()
  // The text for the agent and the half-filled signature are both unsaved now. If either led to a
  // question, the process would not exit and the last line would wait in vain.
  await agent.box().fill('Plan my trip')
  await button('Mara Ellison').click()
  await button('Settings').click()
  await button('Signatures').click()
  await button('New signature').click()
  await page().getByRole('textbox', { name: 'Name', exact: true }).fill('At home')
  await close()
  expect(await screen.app.process().exitCode).toBe(0)
})
