/*
 * Runs the sidebar section for calendar subscriptions in a browser page, on top of the calendar
 * store and a fake bridge. `openSection` keeps the list of subscriptions in a variable that
 * deleting and reconnecting change, so a later load shows the result as a server would. Changes to
 * a subscription are refused throughout, and a refresh stays open until a test settles it. The
 * tests cover the row texts, the locks during a refresh, and where the keyboard focus goes when a
 * dialog closes or a row disappears.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { provideScreenShown } from '#renderer/core/shell-host.ts'
import type {
  CalendarSourceDiscovery,
  CalendarSubscription,
  SubscriptionCalendar,
} from '#shared/types/calendar-accounts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendar } from '../store/use-calendar.ts'
import SourcesSection from './sources-section.vue'

const READER = { canEdit: false, canCreate: false, canDelete: false, canInvite: false, canReply: false }

/**
 * The name also serves as the id, so switching off 'School' is expected to send `{ School: false
 * }`.
 */
const calendarNamed = (name: string, canEdit = false): SubscriptionCalendar => ({
  ...READER,
  canEdit,
  calendarId: name,
  name,
  supportsEvents: true,
  enabled: true,
})

/**
 * Without `calendars`, a subscription gets one calendar of its own name. An explicit empty list is
 * kept, because the default applies only to undefined.
 */
const sourceNamed = (
  displayName: string,
  { calendars = [calendarNamed(displayName)], ...fields }: Partial<CalendarSubscription> = {},
): CalendarSubscription => ({
  ...READER,
  sourceId: displayName,
  kind: 'caldav',
  displayName,
  displayUrl: 'https://dav.example/',
  host: 'dav.example',
  authKind: 'basic',
  username: 'ada',
  isProviderSubscription: false,
  pollIntervalS: 3600,
  status: 'active',
  lastErrorCode: null,
  lastSuccessAt: null,
  consecutiveFailures: 0,
  calendars,
  ...fields,
})

/**
 * `needsCredentials` leads the subscribe dialog on to its second step. The label and the hint
 * decide the names of the fields there: 'App password' and 'Email address'.
 */
const FOUND: CalendarSourceDiscovery = {
  kind: 'caldav',
  url: 'https://dav.example/',
  displayUrl: 'https://dav.example/',
  origin: 'dav.example',
  needsCredentials: true,
  providerId: null,
  displayName: 'Club',
  credentialHelpUrl: null,
  credentialLabel: 'app_password',
  usernameHint: 'email',
  derivedFrom: null,
}

const openSection = async (listed: readonly CalendarSubscription[]) => {
  let sources = listed
  // Each refresh adds its own open promise here, so a test can look at the section while the
  // refresh is running and then choose how it ends.
  const refreshes: PromiseWithResolvers<IpcResult<true>>[] = []
  const calls = {
    updateSource: vi.fn(() => ({ success: false, error: { message: 'refused' } }) as const),
    deleteSource: vi.fn((sourceId: string) => {
      sources = sources.filter(source => source.sourceId !== sourceId)
      return { success: true, data: true } as const
    }),
    event: vi.fn(),
  }
  openPageBridge({
    tracking: { event: calls.event },
    calendar: {
      listSources: () => ({ success: true, data: sources }),
      listSourceProviders: () => ({ success: true, data: [] }),
      discoverSource: () => ({ success: true, data: FOUND }),
      // The replacement is built from the defaults, so it is 'active' and has one read-only
      // calendar, whatever state the old subscription was in.
      replaceSourceCredentials: sourceId => {
        const working = sourceNamed(sourceId)
        sources = sources.map(source => (source.sourceId === sourceId ? working : source))
        return { success: true, data: working }
      },
      refreshSource: () => {
        const refresh = Promise.withResolvers<IpcResult<true>>()
        refreshes.push(refresh)
        return refresh.promise
      },
      updateSource: calls.updateSource,
      deleteSource: calls.deleteSource,
    },
  })
  // Stands for the screen being visible. Setting it to false hides the section's dialogs without
  // unmounting the section.
  const isScreenShown = ref(true)
  showComponent({
    setup() {
      provideScreenShown(() => isScreenShown.value)
      return () => h(SourcesSection)
    },
  })
  // The section reads its subscriptions from the store. Waiting for this load means that the rows'
  // data is there before a test begins.
  await useCalendar().refreshCalendarSources()
  return { ...calls, refreshes, isScreenShown }
}

/**
 * The accessible name of a row continues with its status, so only the beginning is compared.
 */
const rowOf = (name: string) => page.getByRole('checkbox', { name: new RegExp(`^${name}`) })
const button = (name: string | RegExp) => page.getByRole('button', { name })

test('each row says what can be done with its calendar, or what is wrong with its subscription', async () => {
  // Editable calendars show their address, or the host if the address is empty. A problem takes
  // precedence over the kind: 'Locked' is an 'ics' feed like the first one, but shows only that
  // its password was not accepted.
  const cases = [
    ['Feed', { kind: 'ics' }, 'Feed, read only'],
    ['Reader', {}, 'Read only'],
    ['Own', { calendars: [calendarNamed('Own', true)] }, 'https://dav.example/'],
    ['Bare', { calendars: [calendarNamed('Bare', true)], displayUrl: '' }, 'dav.example'],
    ['Locked', { status: 'auth_failed', kind: 'ics' }, 'Password not accepted'],
    ['Gone', { status: 'unreachable' }, 'Not reachable'],
    ['Off', { status: 'disabled' }, 'Switched off'],
  ] as const
  await openSection(cases.map(([name, fields]) => sourceNamed(name, fields)))
  for (const [name, , status] of cases)
    await expect.element(rowOf(name)).toHaveTextContent(`${name}${status}`)
  // Of the three subscriptions with a problem, only the one with a rejected password can be helped
  // by reconnecting.
  expect(button('Reconnect').elements()).toHaveLength(1)
})

test('while a subscription is refreshed, all its calendars are locked, but not other subscriptions', async () => {
  const { refreshes, updateSource, event } = await openSection([
    sourceNamed('Club', { calendars: [calendarNamed('Training'), calendarNamed('Boats')] }),
    sourceNamed('School'),
  ])
  // The button's name changes while the refresh runs. The pattern accepts both forms, so the same
  // locator finds the two buttons before and during it.
  const clubButtons = button(/^(Update now|Updating…) Club/)
  await rowOf('Training').hover()
  await clubButtons.first().click()
  await expect.poll(() => refreshes).toHaveLength(1)
  expect(clubButtons.elements().map(element => element.textContent?.trim())).toEqual(['⏳', '⏳'])
  await expect.element(clubButtons.last()).toBeDisabled()
  // 'Boats' belongs to the subscription being refreshed, so this click must do nothing. It comes
  // before the click on 'School', so a wrongly sent change would be in the list of calls as well.
  await rowOf('Boats').click()
  await rowOf('School').click()
  await expect
    .poll(() => updateSource.mock.calls)
    .toEqual([['School', { calendarEnabled: { School: false } }]])
  // The bridge refuses the change, so the checkbox has to return to its checked state.
  await expect.element(rowOf('School')).toBeChecked()
  refreshes[0]?.resolve({ success: false, error: { message: 'silent' } })
  await expect.element(button('Update now Club Not updated yet').first()).toHaveTextContent('↻')
  // The switch is tracked although it was refused, and it comes before the failure because the
  // refresh was still open. The click on 'Boats' leaves no event.
  expect(event.mock.calls.map(([name]) => name)).toEqual([
    'calendar_subscription_refresh_started',
    'calendar_subscription_toggled',
    'calendar_subscription_refresh_failed',
  ])
})

test('a subscription without calendars can be reconnected and removed', async () => {
  // Without calendars there is no checkbox to carry the buttons, yet the user must still be able
  // to repair or remove the subscription.
  const { deleteSource } = await openSection([sourceNamed('Club', { calendars: [], status: 'auth_failed' })])
  await expect.element(button('Reconnect')).toBeVisible()
  expect(page.getByRole('checkbox').elements()).toEqual([])
  button('Unsubscribe').element().focus()
  await userEvent.keyboard('{Enter}')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  await expect.element(button('Reconnect')).not.toBeInTheDocument()
  expect(deleteSource).toHaveBeenCalledExactlyOnceWith('Club')
})

test('the subscribe dialog keeps its content while the user is led to a message', async () => {
  const { isScreenShown } = await openSection([])
  await button('Subscribe to a calendar').click()
  const address = page.getByRole('textbox', { name: 'Address' })
  await address.fill('dav.example')
  // The dialog leaves the page while the screen is hidden. Its text must be kept elsewhere and
  // return together with the focus.
  isScreenShown.value = false
  await expect.element(address).not.toBeInTheDocument()
  isScreenShown.value = true
  await expect.element(address).toHaveFocus()
  await expect.element(address).toHaveValue('dav.example')
})

test('subscribing, reconnecting and unsubscribing work by keyboard, and the focus is never lost', async () => {
  const { deleteSource } = await openSection([sourceNamed('Club', { status: 'auth_failed' })])
  const add = button('Subscribe to a calendar')
  const field = (name: string) => page.getByRole('textbox', { name })
  // Focusing and pressing Enter avoids the mouse, so each button is shown to work from the
  // keyboard alone.
  const press = async (target: typeof add) => {
    target.element().focus()
    await userEvent.keyboard('{Enter}')
  }

  await press(add)
  await expect.element(field('Address')).toHaveFocus()
  // The address is typed in the form of an email address, which the second step must take over as
  // the user name.
  await userEvent.keyboard('ada@dav.example{Enter}')
  await expect.element(field('App password')).toHaveFocus()
  await expect.element(field('Email address')).toHaveValue('ada@dav.example')
  await press(button('Back'))
  await expect.element(field('Address')).toHaveFocus()
  // Escape closes the dialog, and the focus returns to the button that opened it.
  await userEvent.keyboard('{Escape}')
  await expect.element(add).toHaveFocus()

  await press(button('Reconnect'))
  await expect.element(field('App password')).toHaveFocus()
  await userEvent.keyboard('new{Enter}')
  // The name and the status are separate elements, so their texts join without a space.
  await expect.element(rowOf('Club')).toHaveTextContent('ClubRead only')
  // The 'Reconnect' button that opened the dialog is gone once the subscription works. The focus
  // therefore goes to the subscribe button, which is still there.
  await expect.element(add).toHaveFocus()

  await press(button('Unsubscribe'))
  await press(page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }))
  await expect.element(rowOf('Club')).not.toBeInTheDocument()
  // Removing the last subscription also removes the button that was pressed, so the focus needs
  // the same fallback.
  await expect.element(add).toHaveFocus()
  expect(deleteSource).toHaveBeenCalledExactlyOnceWith('Club')
})
