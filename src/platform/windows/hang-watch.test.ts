/*
 * Checks how watchForHangs notices a page whose scripts block it, how it reads the call stack, and
 * when it reports. The first three tests drive a page in a real headless browser, which openPage
 * starts and which is closed after use. The last two pass in a hand-made session instead, so that
 * they decide when each command is answered. Where timers are faked, the watcher's seconds pass
 * only when a test advances them. The watcher starts before the page hangs.
 */
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { startBrowser } from '../browser/start-browser.ts'
import { watchForHangs } from './hang-watch.ts'
import { openPages } from './pages.ts'

/**
 * The loop starts from a timer, so the evaluation that plants it can finish first. Its function
 * has a name that a call stack can be searched for, and setting `isEnough` ends it.
 */
const HANGING_SCRIPT = `
  setTimeout(function sortMail() {
    console.log('begun')
    while (!globalThis.isEnough);
  })
  //# sourceURL=https://ui.test/sort.js`

const openPage = async (): Promise<ProtocolSession> => {
  process.env.VEDOVUD_HEADLESS = '1'
  const browser = await startBrowser(temporaryFolder())
  afterUse(browser.close)
  const { session } = await (await openPages(browser)).open()
  await session.send('Runtime.runIfWaitingForDebugger')
  // The protocol is checked as well, because a blank document also counts as complete.
  await waitFor('the first page', async () => {
    const expression = "location.protocol === 'data:' && document.readyState === 'complete'"
    return (await session.send('Runtime.evaluate', { expression })).result.value
  })
  return session
}

const hang = async (session: ProtocolSession): Promise<void> => {
  await session.send('Runtime.enable')
  // Listens before the script is sent, or the message that announces the loop could be missed.
  const begun = new Promise(resolve => session.on('Runtime.consoleAPICalled', resolve))
  session.send('Runtime.evaluate', { expression: HANGING_SCRIPT }).catch(() => undefined)
  await begun
}

test('a page that hangs reports its call stack, even if the first request to pause is lost', async () => {
  const session = await openPage()
  let pauseCount = 0
  const lossy = {
    on: session.on.bind(session),
    ended: session.ended,
    // Only a pause request raises the count, since `&&` stops at other methods. The first one is
    // answered as if done but never reaches the browser; the second and later ones do.
    send: (...[method, ...details]: Parameters<ProtocolSession['send']>) =>
      method === 'Debugger.pause' && ++pauseCount === 1
        ? Promise.resolve()
        : session.send(method, ...details),
  } as ProtocolSession
  const hangs = await watchForHangs(lossy, { unresponsive() {}, responsive() {} })
  await hang(session)
  expect(await hangs.readCallStack()).toContain('sortMail')
})

test('text that is typed while a page is frozen for some seconds arrives afterwards', async () => {
  const session = await openPage()
  // Only intervals are faked. The page's three seconds of freezing are real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  afterUse(() => void vi.useRealTimers())
  const hangs = await watchForHangs(session, { unresponsive() {}, responsive() {} })
  const run = async (expression: string) =>
    (await session.send('Runtime.evaluate', { expression })).result.value
  await run("document.body.append(document.createElement('input')); document.querySelector('input').focus()")
  await run('setTimeout(() => { for (const end = Date.now() + 3000; Date.now() < end; ); })')
  // Not awaited yet: the page can take the key only after its freeze, and the watcher's eight
  // seconds must pass during it.
  const typed = session.send('Input.dispatchKeyEvent', { type: 'keyDown', text: 'x' })
  vi.advanceTimersByTime(8000)
  expect(await hangs.readCallStack()).toBeUndefined()
  await typed
  expect(await run("document.querySelector('input').value")).toBe('x')
})

test('a page is called unresponsive once, after 15 seconds, until it answers again', async () => {
  const session = await openPage()
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  afterUse(() => void vi.useRealTimers())
  const reports: string[] = []
  await watchForHangs(session, {
    unresponsive: () => reports.push('unresponsive'),
    responsive: () => reports.push('responsive'),
  })
  await hang(session)
  vi.advanceTimersByTime(15_000)
  expect(reports).toEqual([])
  // The report is due between 15 and 25 seconds, and once only.
  vi.advanceTimersByTime(10_000)
  expect(reports).toEqual(['unresponsive'])

  // This gets through during the pauses, although the page's own script still runs.
  await session.send('Runtime.evaluate', { expression: 'globalThis.isEnough = true' })
  await waitFor('the answer', () => reports.length > 1)
  expect(reports).toEqual(['unresponsive', 'responsive'])
})

test('a page that takes long to continue after a pause is not paused again at once', async () => {
  // The clock of `performance` is faked too, so that measured durations agree with the advanced
  // intervals.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] })
  afterUse(() => void vi.useRealTimers())
  const resumed = Promise.withResolvers<void>()
  let tellPause = (_: object): void => undefined
  let pauseCount = 0
  const session = {
    ended: new Promise(() => undefined),
    on(event: string, listener: typeof tellPause) {
      if (event === 'Debugger.paused') tellPause = listener
    },
    async send(method: string, { awaitPromise = false } = {}) {
      // The page never runs its timers.
      if (awaitPromise) await new Promise(() => undefined)
      // Holds back the answer to the resume, as a page does that is slow to continue.
      if (method === 'Debugger.resume') await resumed.promise
      if (method !== 'Debugger.pause') return
      pauseCount++
      tellPause({ callFrames: [] })
    },
  } as unknown as ProtocolSession
  await watchForHangs(session, { unresponsive() {}, responsive() {} })
  await vi.advanceTimersByTimeAsync(13_000)
  expect(pauseCount).toBe(1)
  // The page continues at 13 seconds. Up to 28 seconds no second pause may follow; by 33 seconds
  // one must.
  resumed.resolve()
  await vi.advanceTimersByTimeAsync(15_000)
  expect(pauseCount).toBe(1)
  await vi.advanceTimersByTimeAsync(5000)
  expect(pauseCount).toBeGreaterThan(1)
})

test('a page that makes calls itself is rarely asked whether it still answers', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  afterUse(() => void vi.useRealTimers())
  let callFromPage = (): void => undefined
  const questions: string[] = []
  const session = {
    ended: new Promise(() => undefined),
    on(event: string, listener: () => void) {
      if (event === 'Runtime.bindingCalled') callFromPage = listener
    },
    send: async (method: string) => void questions.push(method),
  } as unknown as ProtocolSession
  await watchForHangs(session, { unresponsive() {}, responsive() {} })
  // Forgets the commands sent while the watch was set up.
  questions.length = 0
  for (let second = 0; second < 10; second++) {
    callFromPage()
    await vi.advanceTimersByTimeAsync(1000)
  }
  // Ten seconds with a call in each bring two questions. The five silent seconds after them add
  // one each, which makes seven.
  expect(questions).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(5000)
  expect(questions).toHaveLength(7)
})
