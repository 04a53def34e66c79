// Opens what links of the application and clicks on its notifications lead to.

import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { NotificationClickPayload } from '#main/notifications/notification-service.ts'
import { parseAttemptId } from '#main/session/bind/add-mailbox-attempt.ts'
import type { DeepLinkRoute } from '#main/session/links/application-links.ts'
import type { InboxAction } from '#shared/types/window-start.ts'
import type { OauthReturns, SettledReturn } from './oauth-returns.ts'

type NavigationCollaborators = Readonly<{
  showWindow: () => void
  dispatch: (action: InboxAction) => void
  oauthReturns: Pick<OauthReturns, 'settle' | 'completeBind'>
}>

/**
 * Picks the member of the route union with this name, so each handler gets the exact parameters of
 * its own route.
 */
type RouteParams<Name extends DeepLinkRoute['name']> = Extract<DeepLinkRoute, { name: Name }>['params']

const log = getLogger('main')

export const createNavigation = ({ showWindow, dispatch, oauthReturns }: NavigationCollaborators) => {
  // The most specific target wins: a calendar event, then a mail, then the inbox. An empty id
  // counts as absent, and optional ids are left out instead of being passed as undefined. So `{
  // emailId: '7' }` dispatches just `{ kind: 'openEmail', emailId: '7' }`.
  const openNotification = ({ calendar, emailId, accountId, folderId }: NotificationClickPayload): void => {
    showWindow()
    if (calendar?.eventId) dispatch({ kind: 'openCalendarEvent', ...calendar })
    else if (emailId)
      dispatch({ kind: 'openEmail', emailId, ...(accountId && { accountId }), ...(folderId && { folderId }) })
    else dispatch({ kind: 'openInbox', ...(accountId && { accountId }) })
  }

  const openLocalPage = (params: RouteParams<'openLocalPage'>): void => {
    if (params.page === 'booking_settings') {
      const { tab, event_type_id: eventTypeId } = params
      showWindow()
      dispatch({
        kind: 'openBookingSettings',
        ...(tab && { tab }),
        ...(eventTypeId && { eventTypeId }),
      })
      return
    }
    const { event_id: eventId, calendar_provider: provider, notification_type: type } = params
    // Has to come before the tracking and `openNotification`, which would open the inbox if it got
    // no event id.
    if (!eventId) return
    trackEvent('notif_calendar_reminder_clicked')
    // Takes the same path as a click on a calendar notification, after renaming the link's
    // parameters.
    openNotification({
      calendar: {
        eventId,
        ...(provider && { calendarProvider: provider }),
        ...(type && { notificationType: type }),
      },
    })
  }

  const navigate = (route: DeepLinkRoute): void => {
    // Logs the name without the parameters, which can contain a mail address or a bind code.
    log.info('[App] Deep-link navigate', { name: route.name })
    switch (route.name) {
      case 'oauthCompleted':
        oauthReturns.settle(readOauthReturn(route.params))
        break
      case 'oauthBind':
        // Nobody waits for this promise, so `completeBind` has to handle its own errors. A
        // rejection would go unhandled.
        void oauthReturns.completeBind(route.params)
        break
      case 'notif':
        openNotification(route.params)
        break
      case 'openLocalPage':
        openLocalPage(route.params)
        break
      case 'reconnect':
        // Unlike the notification routes, this does not call `showWindow`. Empty values are passed
        // on as they are.
        dispatch({ kind: 'reconnectAccount', ...route.params })
        break
      // These links only bring the window to the front, which every link does.
      case 'settings':
      case 'about':
      case 'inbox':
      case 'path':
      case 'emailDetail':
        break
    }
  }

  return { navigate, openNotification }
}

/** Reads the link of an older page. */
const readOauthReturn = (params: RouteParams<'oauthCompleted'>): SettledReturn => {
  // Link parameters are text, so the flags are compared with words: `ok` is false just for
  // "false", and `cancelled` is true just for "true". The remaining details are spread first, so
  // they cannot replace the computed fields.
  const { ok, cancelled, attempt, provider, ...details } = params
  const attemptId = parseAttemptId(attempt)
  return {
    ...details,
    ok: ok !== 'false',
    cancelled: cancelled === 'true',
    leg: 'legacy',
    ...(provider && { provider: provider === 'microsoft' ? 'outlook' : provider }),
    ...(attemptId && { attemptId }),
  }
}
