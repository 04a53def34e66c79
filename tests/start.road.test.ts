/*
 * Starts the application, crashes its page on purpose, and expects the first page to return before
 * a quit with exit code 0.
 */
import { expect, test } from 'vitest'
import { startApp } from '#tests/support/start-app.ts'

test('starts with its first page, loads it again after a crash, and quits', async () => {
  const app = await startApp()
  const heading = () => app.page().getByRole('heading', { name: 'Vedovud' })
  await heading().waitFor()
  const devtools = await app.page().context().newCDPSession(app.page())
  const crashed = app.page().waitForEvent('crash')
  // Not awaited, and its error is ignored, because a crashing page may never answer the command.
  devtools.send('Page.crash').catch(() => undefined)
  await crashed
  await app.process().reconnect()
  await heading().waitFor()
  // Which doors there are, only the main process knows.
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).waitFor()
  await app.process().quit()
  expect(await app.process().exitCode).toBe(0)
})
