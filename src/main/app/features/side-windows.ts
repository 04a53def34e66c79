/*
 * Creates the reader and preview windows and ties them to the accounts and the session. When the
 * accounts change, readers of an account that the mail service no longer knows are closed, and at
 * sign-out both kinds are. Requests to compose go the other way, to the main window.
 */
import type { PlatformWindow } from '#platform/window-types.ts'
import type { MailServices } from '../bridge/mail/mail-calls.ts'
import type { SideWindowServices } from '../bridge/mail/reading/window-handlers.ts'
import { PreviewWindows } from '../windows/preview-window.ts'
import { ReaderWindows } from '../windows/reader-windows.ts'
import type { Core } from './core.ts'
import type { LinkServices } from './links.ts'

/** Creates the services for all windows other than the main one. */
export const createSideWindows = (
  { appWindows }: Core,
  { mailService }: MailServices,
  { inboxActions }: LinkServices,
  readerOpened: (window: PlatformWindow) => void,
) => {
  // A function, so that the services are fetched when a window needs them and not while the
  // features are being created.
  const uiServices = () => appWindows.uiServices()
  const previewWindows = new PreviewWindows(uiServices)
  const readerWindows = new ReaderWindows({
    services: uiServices,
    isAccountKnown: accountId => mailService.isAccountKnown(accountId),
    onOpened: readerOpened,
  })
  appWindows.events.on('accountsChanged', () => readerWindows.closeUnknownAccounts())

  return {
    services: {
      readerWindows,
      previewWindows,
      // The main window is shown before the request is dispatched, because the user goes on
      // writing there.
      requestComposeInMainWindow: request => {
        appWindows.showMain()
        inboxActions.dispatch(request)
      },
    } satisfies SideWindowServices,
    signOut: [
      { name: 'reader windows', run: () => readerWindows.closeForSignOut() },
      { name: 'preview windows', run: () => previewWindows.closeForSignOut() },
    ],
  }
}
