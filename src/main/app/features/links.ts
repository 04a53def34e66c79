/*
 * Wires links, notifications and returning authorisations to their receivers. A link enters
 * through `deepLinkService`, passes `navigate` and ends in `oauthReturns` or as an action in
 * `inboxActions`. The inbox can also send a link back to the link service, so the parts form a
 * circle; it is closed with setters after all of them exist.
 */
import { DeepLinkService } from '#main/session/links/application-links.ts'
import type { MailServices } from '../bridge/mail/mail-calls.ts'
import { InboxActions } from '../navigation/inbox-actions.ts'
import { createNavigation } from '../navigation/navigation.ts'
import { OauthReturns } from '../navigation/oauth-returns.ts'
import type { AccountServices } from './account.ts'
import type { Core } from './core.ts'
import type { SessionServices } from './session.ts'

export type LinkServices = Readonly<{ inboxActions: InboxActions }>

/** Passes links of the application on to the sign-in, to a waiting authorisation or to the main window. */
export const createLinks = (
  { appWindows, auth, environment, launch, links, sendToAllWindows, shell }: Core,
  { sessionRestored }: SessionServices,
  { deviceRegistration }: AccountServices,
  { mailService }: MailServices,
) => {
  const deepLinkService = new DeepLinkService({ environment, links, shell, launch })
  const inboxActions = new InboxActions({
    mainWindow: () => appWindows.main(),
    followLink: link => deepLinkService.handleURL(link),
  })
  const showWindow = () => appWindows.showMain()
  const oauthReturns = new OauthReturns({
    send: sendToAllWindows,
    deviceRegistration,
    attempts: mailService,
  })
  const { navigate, openNotification } = createNavigation({
    oauthReturns,
    showWindow,
    dispatch: action => inboxActions.dispatch(action),
  })

  mailService.setOauthBindSettle(outcome => oauthReturns.handleOutcome(outcome))
  mailService.setNoticeHolder(tell => inboxActions.whenListening(tell))
  // A page that is gone cannot receive actions, so they are held until the new page calls
  // `onInboxReady`. Sign-out pauses in the same way.
  appWindows.events.on('mainPageGone', () => inboxActions.pause())
  deepLinkService.setNavigateHandler(navigate)
  deepLinkService.setActivateCallback(showWindow)
  // A link that started the application is held by the inbox.
  deepLinkService.setStartLinkHolder(link => inboxActions.holdStartLink(link))
  deepLinkService.setAuthService({
    // Otherwise the restored session could replace the one that the link brings.
    handleCallback: async callback => {
      // If the restore fails, the callback is not handled and the caller gets the error.
      await sessionRestored()
      return auth.handleCallback(callback)
    },
  })

  return {
    services: { deepLinkService, inboxActions, onInboxReady: () => inboxActions.resume() },
    openNotification,
    signOut: [{ name: 'inbox', run: () => inboxActions.pause() }],
  }
}
