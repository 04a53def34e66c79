// The few calls that an embedded page can make. They are separate from those of the UI.

import { messageOf, parseJson, recordOf, textOf } from '#shared/outside-values.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { relayMessages } from '../page-calls/page-side.ts'
import { connectEmbeddedPage, isEmbeddedPage } from './bridge-page-side.ts'
import type { EmbeddedPage, EmbeddedPageOptions } from './embedded-page.ts'

/**
 * The binding and the relay script must name the same world, or the relay would not find `toMain`.
 */
const WORLD = 'page-calls'

/**
 * Both scripts run only in documents created afterwards, so this has to be done before the
 * embedded document begins. A call goes from the page's own world through the relay to `toMain`,
 * and its answer returns through `toPage`.
 */
export const attachBridge = async (
  frame: ProtocolSession,
  page: EmbeddedPage,
  bridge: EmbeddedPageOptions['bridge'],
): Promise<void> => {
  const answer = async (payload: string): Promise<object> => {
    // The page may have manipulated the code that sends its requests.
    const { id, channel, argument } = recordOf(parseJson(payload))
    try {
      // The address comes from the browser, not from the payload, and is read for each call. A
      // page that has moved from `/agent` to `/elsewhere` by `pushState` is thus refused.
      const { frameTree } = await frame.send('Page.getFrameTree')
      if (!page.mayCall(frameTree.frame.url)) throw new Error('This page has no access')
      return { id, answer: await bridge.call(textOf(channel), argument) }
    } catch (error) {
      // The `id` goes back with a failure too, so that the page can reject the promise that
      // belongs to it.
      return { id, failure: messageOf(error) }
    }
  }

  const respond = async (payload: string, executionContextId: number): Promise<void> => {
    const text = JSON.stringify(await answer(payload))
    const call = { functionDeclaration: 'text => toPage(text)', arguments: [{ value: text }] }
    // Fails when the document that has asked is gone.
    await frame.send('Runtime.callFunctionOn', { ...call, executionContextId }).catch(() => undefined)
  }

  // Calls are not queued: a slow one holds up no other, and answers may arrive in a different
  // order.
  frame.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === 'toMain') void respond(payload, executionContextId)
  })
  await Promise.all([
    frame.send('Page.enable'),
    frame.send('Runtime.enable'),
    frame.send('Runtime.addBinding', { name: 'toMain', executionContextName: WORLD }),
    frame.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${relayMessages})(${isEmbeddedPage})`,
      worldName: WORLD,
    }),
    frame.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${connectEmbeddedPage})(${isEmbeddedPage}, ${bridge.isOfferedTo}, ${await bridge.readScript()})`,
    }),
  ])
}
