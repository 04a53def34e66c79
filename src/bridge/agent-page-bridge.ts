// Runs in the embedded page of the agent before its first script. The object that it puts there is all that the page
// gets of the application.

import { HOST_MESSAGE } from '#shared/bridge/host-message.ts'
import type { PageCaller } from '#shared/bridge/page-caller.ts'

type Listener = (message: unknown) => void

const TAG = '[StrovaneBridge]'

export default ({ call }: PageCaller): void => {
  let listener: Listener | undefined
  const waiting: unknown[] = []

  const deliver = (): void => {
    while (listener && waiting.length > 0) {
      const message = waiting.shift()
      try {
        listener(message)
      } catch (error) {
        console.error(TAG, 'onHostMessage listener threw:', error)
      }
    }
  }

  // Accepts messages of the UI around this page only. The page's own frames may send messages too.
  addEventListener('message', ({ source, data }) => {
    if (source !== parent || data?.type !== HOST_MESSAGE) return
    waiting.push(data.message)
    deliver()
  })

  const api = {
    getEmailPreview: (request: unknown) => call('strovaneBridgeGetEmailPreview', request),
    openEmail: (request: unknown) => call('strovaneBridgeOpenEmail', request),
    readEmail: (request: unknown) => call('strovaneBridgeReadEmail', request),
    onHostMessage(next: Listener): () => void {
      listener = next
      deliver()
      return () => {
        if (listener === next) listener = undefined
      }
    },
  }
  try {
    Object.defineProperty(globalThis, 'vedovud', { value: Object.freeze(api), enumerable: true })
  } catch (error) {
    console.error(TAG, error)
  }
}
