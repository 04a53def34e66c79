// Runs in every window of the UI before its first script. It is the window's only way to the main process.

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
    const api = createPageApi(host)
    reloadIfIncomplete(() => void api.window.reload())
    Object.defineProperty(globalThis, BRIDGE_GLOBAL, { value: api, enumerable: true })
  } catch (error) {
    console.error('The bridge to the main process is not available', error)
  }
}

const RELOAD_DELAY_MS = 500

/**
 * Reloads a page that lacks some of its scripts or styles: when the machine's network changes, the browser breaks off
 * requests, also those for the page's own files.
 */
const reloadIfIncomplete = (reload: () => void): void => {
  let isComplete = true
  const noteMissingPart = ({ target }: Event) => {
    if (target instanceof Element && target.matches('script, link[rel=stylesheet]')) isComplete = false
  }
  addEventListener('error', noteMissingPart, { capture: true })
  addEventListener('load', () => isComplete || setTimeout(reload, RELOAD_DELAY_MS))
}
