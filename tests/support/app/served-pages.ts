/*
 * Runs a browser and a content server together and hands out pages that a test drives through
 * protocol sessions. `startServedPages` starts both at once, then starts the content on the
 * browser's session before it returns, so `open` finds both ready. Each `open` creates a blank
 * target, attaches to it and ties the shared content to the new session, so pages of one start
 * share one loopback server.
 */
import type { ProtocolSession } from '#platform/browser/protocol.ts'
import { startBrowser } from '#platform/browser/start-browser.ts'
import { type ContentOptions, createContent, type WindowContent } from '#platform/content/attach-content.ts'
import type { LoopbackServer } from '#platform/content/loopback-server.ts'
import type { Log } from '#shared/types/log.ts'
import { afterUse } from '../after-use.ts'
import { temporaryFolder } from '../temporary-folder.ts'

export type ServedPage = Readonly<{
  session: ProtocolSession
  content: WindowContent
  loopback: LoopbackServer
  /** Runs a function in the page and returns its result. The function can use only its arguments and the page. */
  run<Arguments extends readonly unknown[], Answer>(
    script: (...args: Arguments) => Answer,
    ...args: Arguments
  ): Promise<Awaited<Answer>>
}>

/** Starts a headless browser that shows pages of the UI from a folder, without the application's windows. */
export const startServedPages = async (options: Omit<ContentOptions, 'log'> & Readonly<{ log: Log }>) => {
  process.env.VEDOVUD_HEADLESS = '1'
  const { userDataFolder = temporaryFolder() } = options
  const [content, browser] = await Promise.all([createContent(options), startBrowser(userDataFolder)])
  const close = async () => {
    await browser.close()
    await content.close()
  }
  // Registered before `content.start`, so a failure there still leaves the browser and the content
  // with a cleanup.
  afterUse(close)
  await content.start(browser.session)
  return {
    browser: browser.session,
    close,
    async open(): Promise<ServedPage> {
      const { targetId } = await browser.session.send('Target.createTarget', { url: 'about:blank' })
      const { sessionId } = await browser.session.send('Target.attachToTarget', { targetId, flatten: true })
      const session = browser.session.attached(sessionId)
      return {
        session,
        content: await content.attach(session, targetId),
        loopback: content.loopback,
        async run(script, ...args) {
          // The function travels as source text, so variables around it do not exist in the page.
          // Arguments 'a' and 2 become `("a",2)`, because the template joins the array with
          // commas.
          const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
            expression: `(${script})(${args.map(arg => JSON.stringify(arg))})`,
            awaitPromise: true,
            returnByValue: true,
            userGesture: true,
          })
          // An error thrown in the page arrives inside a successful reply, so without this check
          // `run` would return it as a missing value.
          if (exceptionDetails)
            throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
          return result.value
        },
      }
    },
  }
}
