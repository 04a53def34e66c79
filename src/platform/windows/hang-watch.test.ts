import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { startBrowser } from '../browser/start-browser.ts'
import { watchForHangs } from './hang-watch.ts'
import { openPages } from './pages.ts'

const HANGING_SCRIPT = `
  setTimeout(function sortMail() { console.log('begun'); for (;;); })
  //# sourceURL=https://ui.test/sort.js`

test('a page that hangs tells where, also when the first request to pause is lost', async () => {
  process.env.VEDOVUD_HEADLESS = '1'
  const browser = await startBrowser(temporaryFolder())
  afterUse(browser.close)
  const { session } = await (await openPages(browser)).open()
  await session.send('Runtime.runIfWaitingForDebugger')
  await waitFor('the first page', async () => {
    const expression = "location.protocol === 'data:' && document.readyState === 'complete'"
    return (await session.send('Runtime.evaluate', { expression })).result.value
  })
  let pauseCount = 0
  const lossy = {
    on: session.on.bind(session),
    ended: session.ended,
    send: (...[method, ...details]: Parameters<ProtocolSession['send']>) =>
      method === 'Debugger.pause' && ++pauseCount === 1
        ? Promise.resolve()
        : session.send(method, ...details),
  } as ProtocolSession
  const hangs = await watchForHangs(lossy, { unresponsive() {}, responsive() {} })

  await session.send('Runtime.enable')
  const begun = new Promise(resolve => session.on('Runtime.consoleAPICalled', resolve))
  session.send('Runtime.evaluate', { expression: HANGING_SCRIPT }).catch(() => undefined)
  await begun
  expect(await hangs.readCallStack()).toContain('sortMail')
})
