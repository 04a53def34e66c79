import type { IpcResult } from '#shared/types/ipc-result.ts'
import { callMain, type MainCall } from './bridge.ts'
import { getLinkAddress } from './html/dom-access.ts'
import { i18n } from './i18n/i18n.ts'
import { getLogger } from './logger.ts'
import { showToast } from './toasts.ts'

const log = getLogger('OpenLink')

export const tellBrowserDidNotOpen = (): void => {
  const logKey = 'auth.browserDidNotOpen'
  showToast({ tone: 'error', text: i18n.global.t(logKey), logKey })
}

/** Opens one of our own web pages, for which the main process has an operation. */
export const openWebPage = async (open: MainCall<IpcResult<unknown>>): Promise<void> => {
  const { success } = await callMain(open)
  if (!success) tellBrowserDidNotOpen()
}

/** Opens an address outside the application. The main process refuses unsafe ones. */
export const openBodyLink = async (address: string): Promise<void> => {
  const answer = await callMain(main => main.shell?.openExternal(address))
  if (answer.success) return
  log.warn('[OpenLink] The link did not open')
  // Any other address is refused, or has no program on this system.
  if (/^https?:$/.test(URL.parse(address)?.protocol ?? '')) tellBrowserDidNotOpen()
}

/** Handles `click` and `auxclick` in foreign text: a link in it never leads the window away. */
export const followLinkClick = (event: MouseEvent): void => {
  const link = event.target instanceof Element ? event.target.closest('a') : null
  if (!link) return
  event.preventDefault()
  const address = getLinkAddress(link)
  // The right button opens a menu, and those at the side go back and forward. A double click opens the page once.
  if (address && event.button < 2 && event.detail < 2) void openBodyLink(address)
}
