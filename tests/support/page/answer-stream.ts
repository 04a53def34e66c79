// Shows an editor in which the assistant writes, to measure how long that takes.

import { effectScope, shallowRef } from 'vue'
import { createFrameWriter } from '#renderer/compose/ai-write/panel/frame-writer.ts'
import { useAiWriteSession } from '#renderer/compose/ai-write/session/session.ts'

const nextTask = () =>
  new Promise(resolve => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = resolve
    port2.postMessage(null)
  })
const nextFrame = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))

/** Shows an answer piece by piece, each in a separate task, and waits until the last one is drawn. */
const showAnswer = async (pieces: readonly string[]): Promise<void> => {
  const editor = document.createElement('div')
  editor.contentEditable = 'true'
  editor.innerHTML = '<p>Hello</p><p>Kind regards</p>'
  document.body.replaceChildren(editor)
  const scope = effectScope()
  const session = scope.run(() => useAiWriteSession(shallowRef(editor)))
  session?.open({ trigger: 'toolbar', savedRange: null, hasSelection: false })
  const stream = session?.beginStreaming({ isInline: false, isReplacementMode: false })
  let text = ''
  const writer = createFrameWriter(() => stream?.appendChunk(text))
  for (const piece of pieces) {
    text += piece
    writer.request()
    await nextTask()
  }
  writer.flush()
  await nextFrame()
  if (!editor.textContent.includes('The last word')) throw new Error('The answer does not show')
  scope.stop()
}

Object.assign(window, { showAnswer })
