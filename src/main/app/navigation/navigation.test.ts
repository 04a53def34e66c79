/*
 * Runs `createNavigation` and a real `InboxActions` together and checks what reaches the window. A
 * fake window, the tracker and the stubbed collaborators write into one shared event list, so a
 * test can compare the order across them. A fresh world is built before each test, and it starts
 * paused: nothing is pushed to the window until `resume` is called.
 */
import { beforeEach, expect, test } from 'vitest'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import type { DeepLinkRoute } from '#main/session/links/application-links.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { InboxActions } from './inbox-actions.ts'
import { createNavigation } from './navigation.ts'

const openWorld = () => {
  const events: unknown[] = []
  setTracker({ track: name => void events.push(name) })
  afterUse(() => setTracker(undefined))
  const openWindow = () => {
    const { window, emit } = createTestWindow()
    return {
      emit,
      window: { ...window, push: (channel: string, action: unknown) => events.push([channel, action]) },
    }
  }
  // Reassigned by `replaceWindow`. The getter below reads it at each call, so the same
  // `InboxActions` sees first the closed window and later the new one.
  let mainWindow = openWindow().window
  const actions = new InboxActions({
    mainWindow: () => mainWindow as never,
    followLink: link => events.push(link),
  })
  const { navigate, openNotification } = createNavigation({
    showWindow: () => events.push('window shown'),
    dispatch: action => actions.dispatch(action),
    oauthReturns: {
      settle: back => void events.push(back),
      // Records before it returns its promise, so the event is in the list although `navigate`
      // does not wait for it.
      completeBind: async answer => void events.push(answer),
    },
  })
  return {
    actions,
    navigate,
    openNotification,
    // Empties the list as it returns it, so each check sees just what happened since the previous
    // one.
    takeEvents: () => events.splice(0),
    // Works in two steps, so that a test can act while the main window is closed and not yet
    // replaced.
    replaceWindow: async () => {
      await mainWindow.close()
      return () => {
        mainWindow = openWindow().window
      }
    },
  }
}

let world: ReturnType<typeof openWorld>
beforeEach(() => {
  world = openWorld()
})

const sent = (action: object) => ['inboxAction', action]

test('commands from before the mail screen is ready are carried out later, in order and once', async () => {
  const { actions, takeEvents, replaceWindow } = world
  actions.dispatch({ kind: 'openSettings' })
  // Held between two commands, but expected last: the link has a field of its own, which `resume`
  // follows after it has delivered the waiting commands.
  actions.holdStartLink('vedovud://notif')
  actions.openEmailReaderModal('7', 'gmail-a')
  actions.dispatch({ kind: 'composeTo', address: 'mara@mailmoor.example' })
  expect(takeEvents()).toEqual([])
  const all = [
    sent({ kind: 'openSettings' }),
    ['appOpenEmailModal', { emailId: '7', accountId: 'gmail-a' }],
    sent({ kind: 'composeTo', address: 'mara@mailmoor.example' }),
  ]
  actions.resume()
  expect(takeEvents()).toEqual([...all, 'vedovud://notif'])
  // The first `resume` has emptied the queue and cleared the link, so a second one must not repeat
  // them.
  actions.resume()
  expect(takeEvents()).toEqual([])

  actions.dispatch({ kind: 'openInbox' })
  actions.holdStartLink('vedovud://inbox')
  expect(takeEvents()).toEqual([sent({ kind: 'openInbox' }), 'vedovud://inbox'])

  // The UI still counts as listening here, so the closed window alone makes the next command wait.
  const openAgain = await replaceWindow()
  actions.dispatch({ kind: 'openSettings' })
  // A new window does not trigger a delivery by itself. Both commands wait for `resume` and keep
  // their order.
  openAgain()
  actions.pause()
  actions.dispatch({ kind: 'openInbox' })
  expect(takeEvents()).toEqual([])
  actions.resume()
  expect(takeEvents()).toEqual([sent({ kind: 'openSettings' }), sent({ kind: 'openInbox' })])
})

// Each row has a route and its complete list of events, so an empty list means that not even the
// window is shown. The attempt "12" becomes the number 12, while "-1" is dropped.
test.each<[DeepLinkRoute, readonly unknown[]]>([
  [
    { name: 'reconnect', params: { email: '', platform: '' } },
    [sent({ kind: 'reconnectAccount', email: '', platform: '' })],
  ],
  [
    { name: 'notif', params: { accountId: 'gmail-a' } },
    ['window shown', sent({ kind: 'openInbox', accountId: 'gmail-a' })],
  ],
  [{ name: 'notif', params: { emailId: '7' } }, ['window shown', sent({ kind: 'openEmail', emailId: '7' })]],
  [
    { name: 'openLocalPage', params: { page: 'calendar_event', event_id: '9', calendar_provider: 'google' } },
    [
      'notif_calendar_reminder_clicked',
      'window shown',
      sent({ kind: 'openCalendarEvent', eventId: '9', calendarProvider: 'google' }),
    ],
  ],
  [{ name: 'openLocalPage', params: { page: 'calendar_event' } }, []],
  [
    { name: 'openLocalPage', params: { page: 'booking_settings', tab: 'cohost' } },
    ['window shown', sent({ kind: 'openBookingSettings', tab: 'cohost' })],
  ],
  [
    {
      name: 'oauthCompleted',
      params: { ok: 'false', cancelled: 'true', provider: 'microsoft', attempt: '12' },
    },
    [{ ok: false, cancelled: true, provider: 'outlook', attemptId: 12, leg: 'legacy' }],
  ],
  [
    { name: 'oauthCompleted', params: { ok: 'true', cancelled: 'false', attempt: '-1' } },
    [{ ok: true, cancelled: false, leg: 'legacy' }],
  ],
  [{ name: 'oauthBind', params: { bindCode: 'c' } }, [{ bindCode: 'c' }]],
  [{ name: 'settings' }, []],
])('%j leads to its place', (route, expected) => {
  // Without this, dispatched actions would stay in the queue and be absent from the events.
  world.actions.resume()
  world.navigate(route)
  expect(world.takeEvents()).toEqual(expected)
})
