// Runs in every window of the UI before its first script: the only way from there to the main process.

import type { PageHost } from '#shared/bridge/page-host.ts'
import { sendMessage } from '#shared/bridge/page-messages.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { createPageApi } from './page-api.ts'

export default (host: PageHost): void => {
  const reportVisibility = () =>
    sendMessage(host, 'perfPageVisibility', document.visibilityState === 'visible')
  reportVisibility()
  document.addEventListener('visibilitychange', reportVisibility)
  try {
    Object.defineProperty(globalThis, BRIDGE_GLOBAL, { value: createPageApi(host), enumerable: true })
  } catch (error) {
    console.error('The bridge to the main process is not available', error)
  }
}
