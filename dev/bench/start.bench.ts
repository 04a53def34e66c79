// Measures the time from the start of the application to the first rows of a cached inbox, compared with an
// empty window of the same browser.

import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { closeAll } from '#tests/support/after-use.ts'
import { packVersion } from '#tests/support/app/installed-app.ts'
import { startMailScreen } from '#tests/support/app/mail-screen.ts'
import { runApp } from '#tests/support/app/running-app.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { compare } from './compare.ts'
import { printAppMemory } from './memory.ts'

const ROUNDS = 7
const EMPTY_WINDOW = fileURLToPath(import.meta.resolve('./empty-window.mjs'))

/** Runs in the page, like the next one. Both return the time of day in milliseconds. */
const FIRST_PAINT = `new Promise(resolve => {
  new PerformanceObserver(list => resolve(performance.timeOrigin + list.getEntries()[0].startTime))
    .observe({ type: 'paint', buffered: true })
})`
const FIRST_ROWS = `new Promise(resolve => {
  const look = () => document.querySelector('[data-line-key]')
    ? setTimeout(() => resolve(Date.now()))
    : requestAnimationFrame(look)
  look()
})`

try {
  const { app } = await startMailScreen()
  await app.process().quit()

  const startUntil = async (
    moment: string,
    environment: NodeJS.ProcessEnv,
    entry?: string,
  ): Promise<number> => {
    const start = Date.now()
    const running = await runApp(environment, entry)
    const end = await running.windows()[0]?.evaluate<number>(moment)
    await running.quit()
    return Number(end) - start
  }
  const installed = join(await packVersion('1.0.0'), 'app/src/main/main.mjs')
  const installedEnvironment = { ...app.environment, VEDOVUD_ALLOW_USER_DATA_OVERRIDE: '1' }
  const startInstalled = (moment: string) => () => startUntil(moment, installedEnvironment, installed)
  const startFromSource = () => startUntil(FIRST_ROWS, app.environment)
  const emptyEnvironment = { ...app.environment, VEDOVUD_USER_DATA_DIR: temporaryFolder() }
  const showEmptyWindow = () => startUntil(FIRST_PAINT, emptyEnvironment, EMPTY_WINDOW)

  // Warms up: the browser creates its profile, and Node fills its compile cache.
  await showEmptyWindow()
  await startInstalled(FIRST_ROWS)()
  await compare('To the first rows', startInstalled(FIRST_ROWS), 'an empty window', showEmptyWindow, ROUNDS)
  await compare('The same from source', startFromSource, 'an empty window', showEmptyWindow, ROUNDS)
  await compare('To the first paint', startInstalled(FIRST_PAINT), 'an empty window', showEmptyWindow, 3)
  await app.startAgain()
  await app.page().evaluate(FIRST_ROWS)
  await printAppMemory(app.process())
} finally {
  await closeAll()
}
