// The few calls that an embedded page can make. They have nothing to do with those of the UI.

import { messageOf, recordOf, textOf } from '#shared/outside-values.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { relayMessages } from '../page-calls/page-side.ts'
import { connectEmbeddedPage, isEmbeddedPage } from './bridge-page-side.ts'
import type { EmbeddedPage, EmbeddedPageOptions } from './embedded-page.ts'

const WORLD = 'page-calls'

export const attachBridge = async (
  frame: ProtocolSession,
  page: EmbeddedPage,
  bridge: EmbeddedPageOptions['bridge'],
): Promise<void> => {
  const answer = async (request: unknown): Promise<object> => {
    const { id, channel, argument } = recordOf(request)
    try {
      const { frameTree } = await frame.send('Page.getFrameTree')
      if (!page.mayCall(frameTree.frame.url)) throw new Error('This page has no access')
      return { id, answer: await bridge.call(textOf(channel), argument) }
    } catch (error) {
      return { id, failure: messageOf(error) }
    }
  }

  frame.on('Runtime.bindingCalled', async ({ name, payload, executionContextId }) => {
    if (name !== 'toMain') return
    const text = JSON.stringify(await answer(JSON.parse(payload)))
    const call = { functionDeclaration: 'text => toPage(text)', arguments: [{ value: text }] }
    // Fails when the document that has asked is gone.
    await frame.send('Runtime.callFunctionOn', { ...call, executionContextId }).catch(() => undefined)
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
