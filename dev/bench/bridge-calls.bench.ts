// Measures a call from a page to the main process, compared with the bare protocol that carries it.

import { startBrowser } from '#platform/browser/start-browser.ts'
import { afterUse, closeAll } from '#tests/support/after-use.ts'
import { startApp } from '#tests/support/app/start-app.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { compare } from './compare.ts'
import { printAppMemory } from './memory.ts'

type Call = () => Promise<unknown>

/** Runs in the page. Returns the milliseconds for each call when `atOnce` run at the same time. */
const timeCalls = async (call: Call, { calls, atOnce }: { calls: number; atOnce: number }) => {
  const start = performance.now()
  // The next group starts when the whole last one is answered: 5,000 calls with 500 at once make
  // ten groups. `calls` should be a multiple of `atOnce`, or more calls run than the result is
  // divided by.
  for (let done = 0; done < calls; done += atOnce) await Promise.all(Array.from({ length: atOnce }, call))
  return (performance.now() - start) / calls
}

const openBarePage = async () => {
  process.env.VEDOVUD_HEADLESS = '1'
  const browser = await startBrowser(temporaryFolder())
  afterUse(browser.close)
  const { targetId } = await browser.session.send('Target.createTarget', { url: 'about:blank' })
  const { sessionId } = await browser.session.send('Target.attachToTarget', { targetId, flatten: true })
  const session = browser.session.attached(sessionId)
  await session.send('Runtime.enable')
  // Puts a function ask() into the page. Calling it with a string raises the event below, which is
  // the way from the page to this process.
  await session.send('Runtime.addBinding', { name: 'ask' })
  session.on('Runtime.bindingCalled', ({ payload }) => {
    // The payload is the index of the waiting call: ask("7") is answered by running
    // waiting[7](true), which resolves its promise. Entries are never removed, so an index stays
    // valid while other calls are open.
    void session.send('Runtime.evaluate', { expression: `waiting[${payload}](true)` })
  })
  await session.send('Runtime.evaluate', {
    expression: `const waiting = []
      const call = () => new Promise(resolve => ask(String(waiting.push(resolve) - 1)))`,
  })
  return session
}

try {
  const app = await startApp()
  const barePage = await openBarePage()
  // This inserts the source text of timeCalls into the expression, so that function may use only
  // its parameters and what the page itself has, no imports or constants of this module.
  const overBridge = (load: object) => () =>
    app.page().evaluate<number>(`(${timeCalls})(vedovudBridge.window.isMaximized, ${JSON.stringify(load)})`)
  const overProtocol = (load: object) => async () => {
    const expression = `(${timeCalls})(call, ${JSON.stringify(load)})`
    // Without awaitPromise the answer would be the pending promise instead of the measured time.
    const { result } = await barePage.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    })
    return result.value as number
  }
  // One call at a time shows the time of a round trip; 500 at once show how well calls share the
  // connection.
  for (const load of [
    { calls: 500, atOnce: 1 },
    { calls: 5000, atOnce: 500 },
  ])
    await compare(
      `A call over the bridge, ${load.atOnce} at once`,
      overBridge(load),
      'one over the bare protocol',
      overProtocol(load),
    )
  await printAppMemory(app.process())
} finally {
  await closeAll()
}
