/*
 * Shows the scheduling panel in a real browser page and operates it by role, label and keyboard,
 * while in-memory answers stand in for the main process. Each test starts with showPanel, which
 * installs the answers, mounts the panel and waits until it has loaded. The answers share a few
 * variables, so that a list read after a deletion or cancellation no longer contains the item.
 * What the panel sends is collected in arrays, which the tests compare next to what is visible or
 * focused. A promise passed as untilSaved holds some writes back, so that a test can act while a
 * request is under way.
 */
import { expect, test } from 'vitest'
import { cdp, type Locator, page, userEvent } from 'vitest/browser'
import { defineComponent, h } from 'vue'
import { returnFocusToEnabled } from '#renderer/core/returned-focus.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import type { Account } from '#shared/types/account.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type {
  SchedulingBooking,
  SchedulingCohostingItem,
  SchedulingEventType,
  SchedulingSchedule,
} from '#shared/types/scheduling.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendar } from '../store/use-calendar.ts'
import { toEventTypeDraft } from './links/event-type-draft.ts'
import SchedulingPanel from './scheduling-panel.vue'

const GMAIL = exampleAccount('gmail', [])
const SIGNED_OUT = { ...exampleAccount('outlook', []), needsReauth: true }

const HOUR_MS = 60 * 60 * 1000

const ok = <Data>(data: Data): IpcResult<Data> => ({ success: true, data })

/**
 * Starts from the defaults of a new draft and uses the name as the id too, so link('Call') has the
 * id "Call" and the slug "call". The given fields come last and override everything else.
 */
const link = (name: string, fields: Partial<SchedulingEventType> = {}): SchedulingEventType => ({
  ...toEventTypeDraft(),
  id: name,
  name,
  slug: name.toLowerCase(),
  maxBookingsPerDay: null,
  addVideoConference: true,
  ...fields,
})

const WORKDAY = { enabled: true, windows: [{ startTime: '09:00', endTime: '17:00' }] }
/**
 * Only Monday to Wednesday have an entry. Saturday is missing altogether, so a test that ticks it
 * also checks which times a day gets that had none.
 */
const HOURS: SchedulingSchedule = {
  id: 'hours',
  name: 'Working hours',
  timezone: 'Europe/Berlin',
  isDefault: true,
  weeklyHours: { monday: WORKDAY, tuesday: WORKDAY, wednesday: WORKDAY },
  dateOverrides: [],
  busyAccountIds: null,
}
const EVENINGS = { ...HOURS, id: 'evenings', name: 'Evenings', isDefault: false }

/** A link of an owner in another organisation, who cannot see the user's busy times yet. */
const othersLink = (name: string): SchedulingCohostingItem => ({
  eventTypeId: name,
  name,
  durationMinutes: 30,
  owner: { dorovId: 'priya', displayName: '<b>Priya</b>', avatarUrl: null },
  myRow: {
    dorov_id: 'ada',
    calendar_id: 'ada',
    display_name: 'Ada',
    role: 'required',
    status: 'accepted',
    invited_at: '2026-01-05T09:00:00Z',
    responded_at: null,
    cohost: {
      host_key: 'ada',
      invited_email: GMAIL.email,
      cohost_status: 'joined',
      check_availability: false,
      shares_availability: false,
      relationship: 'external',
      availability_schedule_id: null,
    },
  },
  relationship: 'external',
  sharesAvailability: false,
  bookingUrl: 'https://book.example/priya/tea',
  ownerCohostV2: true,
  ownerLinkActive: true,
  myCalendarUnreadable: null,
  myScheduleNoCalendar: null,
})

/**
 * An ownLink must keep the name "Call", because the function waits for a button with exactly that
 * name before it returns. The returned arrays are live: they go on filling while the test operates
 * the panel.
 */
const showPanel = async ({
  accounts = [GMAIL],
  ownLink = link('Call'),
  cohostV2 = true,
  others = [],
  bookings = [],
  schedules = [HOURS, EVENINGS],
  untilSaved = Promise.resolve(),
}: Readonly<{
  accounts?: readonly Account[]
  ownLink?: SchedulingEventType
  cohostV2?: boolean
  others?: readonly SchedulingCohostingItem[]
  bookings?: readonly SchedulingBooking[]
  schedules?: readonly SchedulingSchedule[]
  untilSaved?: Promise<void>
}> = {}) => {
  const created: unknown[] = []
  const savedHours: unknown[] = []
  const chosenHours: (string | null)[] = []
  const invited: string[] = []
  let refusals = 0
  // These three hold the current state of the lists. Writes replace the arrays instead of changing
  // them, so the arguments of the test stay as they were.
  let listed = others
  let links = [ownLink]
  let booked = bookings
  openPageBridge({
    userCenter: { getInfo: async () => ({ schedulingCohostV2Enabled: cohostV2 }) as UserCenterInfo },
    mail: { listAccounts: () => ok(accounts) },
    calendar: {
      listSchedulingEventTypes: async () => ok(links),
      // An unknown id gets a fresh link instead of an error. This covers a link that was just
      // created, which is never added to the list.
      getSchedulingEventType: async id => ok(links.find(own => own.id === id) ?? link(id)),
      // The address is recorded before the refusal, so the array counts requests and not accepted
      // hosts.
      async inviteSchedulingHost(_id, { email }) {
        invited.push(email)
        return { success: false, error: { message: '', code: 'scheduling_invite_ineligible' } }
      },
      listSchedulingSchedules: async () => ok(schedules),
      listSchedulingBookings: async () => ok(booked),
      listSchedulingCohosting: async () => ok(listed),
      listSchedulingVideoProviders: async () => ok([]),
      schedulingLinkInfo: async () => ok({ urlIdentifier: 'ada', baseUrl: '', landingUrl: '', links: [] }),
      // Records the name before waiting, so a test can tell that the request has arrived while its
      // answer is still held back.
      async createSchedulingEventType({ name = '' }) {
        created.push(name)
        await untilSaved
        return ok(link(name))
      },
      // The link leaves the list only after the wait. A refresh during the deletion would still
      // contain it.
      async deleteSchedulingEventType(id) {
        await untilSaved
        links = links.filter(other => other.id !== id)
        return ok(true)
      },
      // Does not wait for untilSaved, unlike the deletion of a link, so a cancellation is answered
      // at once.
      async cancelSchedulingBooking(id) {
        booked = booked.filter(other => other.id !== id)
        return ok({ calendarSyncFailed: false })
      },
      // A rejected untilSaved makes this call throw, which is how a test simulates a failed save.
      // The answer is built from HOURS whatever the id, and the listed schedules stay unchanged.
      async updateSchedulingSchedule(_id, changes) {
        savedHours.push(changes)
        await untilSaved
        return ok({ ...HOURS, ...changes })
      },
      // Keeps the chosen schedule in the user's row of each listed item, so that a list loaded
      // afterwards agrees with the answer.
      async setSchedulingCohostSchedule({ scheduleId }) {
        chosenHours.push(scheduleId)
        listed = listed.map(item => {
          const cohost = { ...item.myRow.cohost, availability_schedule_id: scheduleId }
          return { ...item, myRow: { ...item.myRow, cohost } }
        })
        return ok({ scheduleId })
      },
      // The counter drops with each call and may go below zero, which still counts as success.
      // Setting it to 1 therefore refuses exactly the next call, however many came before.
      reshareSchedulingAvailability: async () =>
        refusals-- > 0
          ? { success: false, error: { message: '', code: 'scheduling_conflict' } }
          : ok({ changed: true, rowsUpdated: 1 }),
    },
  })
  // The size is fixed because several tests check what is in view. The box of 850 pixels fits into
  // the 900 of the viewport, so that the page around it need not scroll.
  await page.viewport(1000, 900)
  const style = 'display: flex; block-size: 850px'
  showComponent(
    defineComponent({ setup: () => () => h('div', { style }, h(SchedulingPanel, { active: true })) }),
  )
  await useAccountsStore().ensureLoaded()
  await expect.element(page.getByRole('button', { name: 'Call', exact: true })).toBeVisible()
  return {
    created,
    savedHours,
    chosenHours,
    invited,
    refuseSharing(): void {
      refusals = 1
    },
  }
}

/**
 * A locator looks for its element anew at each use, so one constant serves all tests, and also a
 * button that has been rendered again.
 */
const saveButton = page.getByRole('button', { name: 'Save', exact: true })

/** Presses Enter in an input method, which only ends the composition. */
const pressEnterInInputMethod = (field: Locator): void => {
  // The event is built by hand to set isComposing, which marks a key press as part of a
  // composition. It has to bubble to reach listeners on surrounding elements too.
  field
    .element()
    .dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true, bubbles: true }))
}

test("an owner's name is shown as plain text, and sharing uses the schedule that the dialog shows", async () => {
  const { chosenHours, refuseSharing } = await showPanel({ others: [othersLink('Tea')] })
  await page.getByRole('tab', { name: /Co-hosting/ }).click()
  // The tags must be found as text. If the name were inserted as HTML, they would become an
  // element and this text would not match.
  await expect.element(page.getByText('<b>Priya</b> cannot see when you are busy yet.')).toBeVisible()
  await page.getByRole('button', { name: 'Share when you are busy…' }).click()

  const dialog = page.getByRole('dialog')
  const hours = dialog.getByRole('combobox')
  const share = dialog.getByRole('button', { name: 'Share' })
  await hours.click()
  await page.getByRole('option', { name: /Evenings/ }).click()
  // Refuses only the sharing itself. The schedule has its own request, which still succeeds, so
  // "evenings" is already stored when the dialog shows the error.
  refuseSharing()
  await share.click()
  await expect.element(dialog.getByRole('alert')).toBeVisible()

  await hours.click()
  await page.getByRole('option', { name: /Working hours/ }).click()
  await share.click()
  await expect.element(dialog).not.toBeInTheDocument()
  // The first attempt stored "evenings" before it was refused. The second one has to send null,
  // which stands for the default schedule "Working hours"; without that request the user would
  // share the evenings although the dialog shows something else.
  expect(chosenHours).toEqual(['evenings', null])
})

test('a booking moves to the past ones once its meeting is over', async () => {
  // The meeting begins in one hour and ends in two, so it is still ahead when the panel opens.
  const [start, end] = [1, 2].map(hours => new Date(Date.now() + hours * HOUR_MS).toISOString())
  const booking = { id: 'tea', eventTypeName: 'Tea', inviteeEmail: 'ada@guest.example', status: 'confirmed' }
  await showPanel({
    bookings: [{ ...booking, startTime: start, endTime: end, answers: {} } as SchedulingBooking],
  })
  await page.getByRole('tab', { name: /Bookings/ }).click()
  await expect.element(page.getByRole('heading', { name: 'Coming up' })).toBeVisible()
  // Moves the clock of the calendar store three hours on, one hour past the end of the meeting.
  // The page has to react to this value without loading the bookings again.
  useCalendar().now += 3 * HOUR_MS
  await expect.element(page.getByRole('heading', { name: 'Past' })).toBeVisible()
})

test('each page begins at its top, however far the one before was scrolled', async () => {
  const hour = { startTime: '2037-03-01T09:00:00Z', endTime: '2037-03-01T10:00:00Z', answers: {} }
  const booking = { eventTypeName: 'Tea', inviteeEmail: 'ada@guest.example', status: 'confirmed', ...hour }
  // Twenty dates from 2037-03-10 to 2037-03-29. They serve as ids of bookings and as days off in
  // the schedule, which makes both pages too long for the panel.
  const days = Array.from({ length: 20 }, (_, index) => `2037-03-${10 + index}`)
  await showPanel({
    bookings: days.map(id => ({ id, ...booking }) as SchedulingBooking),
    schedules: [{ ...HOURS, dateOverrides: days.map(date => ({ date, available: false, windows: [] })) }],
  })
  await page.getByRole('tab', { name: 'Hours' }).click()
  // Scrolls the page of hours down to its end, so that a scroll position carried over to the
  // bookings would hide their first heading.
  saveButton.element().scrollIntoView()
  await page.getByRole('tab', { name: /Bookings/ }).click()
  await expect.element(page.getByRole('heading', { name: 'Coming up' })).toBeInViewport()
})

test('deleting the default schedule is refused with the reason', async () => {
  await showPanel()
  await page.getByRole('tab', { name: 'Hours' }).click()
  const deletion = { name: 'Delete this schedule' }
  await page.getByRole('button', deletion).click()
  // The button that opens the question and the one that confirms it have the same name, so the
  // second click has to be limited to the dialog.
  await page.getByRole('alertdialog').getByRole('button', deletion).click()
  await expect.element(page.getByText(/Make another one the default first/)).toBeVisible()
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
})

test('a single schedule cannot be deleted', async () => {
  // The only schedule is not the default one, so the button to make it the default is offered.
  // Waiting for that button first ensures that the missing deletion is not just a page that has
  // not been rendered yet.
  await showPanel({ schedules: [EVENINGS] })
  await page.getByRole('tab', { name: 'Hours' }).click()
  await expect.element(page.getByRole('button', { name: 'Make it the default' })).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Delete this schedule' })).not.toBeInTheDocument()
})

test('a question has the focus until it is answered, even if it replaces another', async () => {
  await showPanel({ others: [othersLink('Tea'), othersLink('Walk')] })
  await page.getByRole('tab', { name: /Co-hosting/ }).click()
  const leave = page.getByRole('button', { name: 'Leave', exact: true })
  const question = page.getByRole('alertdialog')
  await leave.nth(1).click()
  await expect.element(question.getByText(/Walk/)).toBeVisible()
  // Asks about "Tea" while the question about "Walk" is still open. The new question has to take
  // the focus again, and Escape has to return it to the button that asked last.
  await leave.first().click()
  await expect.element(question.getByText(/Tea/)).toBeVisible()
  await expect.element(question.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(question).not.toBeInTheDocument()
  await expect.element(leave.first()).toHaveFocus()
})

test('the focus stays on the page when the focused item is deleted or cancelled', async () => {
  const saved = Promise.withResolvers<void>()
  const booking = { id: 'tea', eventTypeName: 'Tea', inviteeEmail: 'ada@guest.example', status: 'confirmed' }
  const hour = { startTime: '2037-03-01T09:00:00Z', endTime: '2037-03-01T10:00:00Z', answers: {} }
  await showPanel({ untilSaved: saved.promise, bookings: [{ ...booking, ...hour } as SchedulingBooking] })
  const deletion = page.getByRole('button', { name: 'Delete the link' })
  await expect.element(deletion).toHaveAccessibleDescription('Call')
  deletion.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  // The focus is on "Cancel", so Tab moves to the button that confirms and Enter presses it.
  await userEvent.keyboard('{Tab}{Enter}')
  // While the deletion is held back, no element has the focus, and the browser then reports the
  // body as the active element. This is the state from which the panel has to recover.
  await expect.poll(() => document.activeElement).toBe(document.body)
  saved.resolve()
  // The button that had the focus is gone along with its link, so the focus goes to the page that
  // contained it. Otherwise a keyboard user would have to start again from the top of the
  // document.
  await expect.element(page.getByRole('tabpanel')).toHaveFocus()

  await page.getByRole('tab', { name: /Bookings/ }).click()
  await page.getByRole('button', { name: 'Cancel the booking' }).click()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument()
  await expect.element(page.getByRole('tabpanel')).toHaveFocus()
})

test('a new link uses a calendar that can be read', async () => {
  // The signed-out account comes first, so simply taking the first account would fail here.
  await showPanel({ accounts: [SIGNED_OUT, GMAIL] })
  await page.getByRole('button', { name: 'New link' }).click()
  await expect
    .element(page.getByRole('combobox', { name: 'Calendar for the bookings' }))
    .toHaveTextContent(GMAIL.email)
})

test('an unfinished address of a host prevents saving and stays in its field', async () => {
  const { created } = await showPanel()
  await page.getByRole('button', { name: 'New link' }).click()
  // Typed without clicking a field, which works only if the name has the focus as soon as the form
  // opens.
  await userEvent.keyboard('Garden talk')
  await page.getByRole('button', { name: 'Several people' }).click()
  const address = page.getByPlaceholder('Email address of another host')
  await address.fill('elif@example.co')
  // Enter during a composition must not turn the text into a host. The field would be empty then,
  // but it has to keep its value.
  pressEnterInInputMethod(address)
  await expect.element(address).toHaveValue('elif@example.co')
  await address.fill('elif@')
  await saveButton.click()
  await expect.element(page.getByText('Enter a whole email address.')).toBeVisible()
  await expect.element(address).toHaveValue('elif@')
  await expect.element(address).toHaveFocus()
  expect(created).toEqual([])

  // With a single host the unfinished address no longer matters, so the next attempt can only be
  // held up by the number of bookings.
  await page.getByRole('button', { name: 'Only you' }).click()
  await page.getByRole('button', { name: 'More options' }).click()
  await page.getByLabelText('Bookings a day').fill('1.5')
  await saveButton.click()
  await expect.element(page.getByText(/must be a whole number/)).toBeVisible()
  // An empty field is valid, in contrast to 1.5. The one recorded name at the end also shows that
  // neither of the two earlier attempts sent a request.
  await page.getByLabelText('Bookings a day').fill('')
  await saveButton.click()
  await expect.poll(() => created).toEqual(['Garden talk'])
})

test('an unfinished address of a host is kept while the user creates a schedule for the link', async () => {
  await showPanel()
  await page.getByRole('button', { name: 'New link' }).click()
  await page.getByRole('button', { name: 'Several people' }).click()
  const address = page.getByPlaceholder('Email address of another host')
  // The address is complete but not confirmed with Enter, so it exists only as text in the field.
  // It has to survive although the field leaves the document while the schedule is being created.
  await address.fill('elif@example.com')
  await page.getByRole('combobox', { name: 'Hours', exact: true }).click()
  await page.getByRole('option', { name: 'New schedule…' }).click()
  await expect.element(address).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Cancel', exact: true }).click()
  await expect.element(address).toHaveValue('elif@example.com')
})

test('an address that is still being composed with an input method is not invited', async () => {
  const ownLink = link('Call', { assignmentMode: 'collective', status: 'inactive' })
  const { invited } = await showPanel({ ownLink, cohostV2: false })
  await page.getByRole('button', { name: 'Call', exact: true }).click()
  const address = page.getByPlaceholder('Email address', { exact: true })
  await address.fill('elif@example.co')
  pressEnterInInputMethod(address)
  await address.fill('elif@example.com')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => invited).toContain('elif@example.com')
  // The poll above has waited for the second Enter, so a request caused by the first one would be
  // in the array by now.
  expect(invited).toHaveLength(1)
})

test('text typed into the middle of the slug stays at the caret', async () => {
  await showPanel()
  await page.getByRole('button', { name: 'New link' }).click()
  const slug = page.getByLabelText('End of the address')
  await slug.fill('coffee-chat')
  // The slug is rewritten while the user types: "My " becomes "my-". If rewriting moved the caret
  // to the end, the letters after the first would land behind "chat".
  await userEvent.keyboard('{Home}My ')
  await expect.element(slug).toHaveValue('my-coffee-chat')
  // An accent is typed before its letter.
  await slug.fill('caf')
  // A real composition needs the DevTools protocol, as ordinary simulated keys do not start one.
  // The lone accent must not be removed from the field while it is being composed, and the
  // finished "é" is then reduced to "e".
  await cdp().send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 })
  await cdp().send('Input.insertText', { text: 'é' })
  await expect.element(slug).toHaveValue('cafe')
  await slug.fill('tea!')
  // The hyphen at the end stays while the user types, because another word may follow. Saving
  // removes it, so "tea-" becomes "tea".
  await expect.element(slug).toHaveValue('tea-')
  await saveButton.click()
  await expect.element(slug).toHaveValue('tea')
  // The link has no name yet.
  await expect.element(page.getByRole('alert')).toBeVisible()
  await expect.element(page.getByRole('group', { name: 'Who hosts' })).toBeVisible()
})

test('changed hours are saved as they are, and are not discarded without a question', async () => {
  const { savedHours } = await showPanel()
  await page.getByRole('tab', { name: 'Hours' }).click()
  await page.getByRole('checkbox', { name: 'Saturday' }).click()
  // The schedule starts with null for the mailboxes, which means all of them. Clicking the box
  // turns this into an explicit list, here with the one account.
  await page.getByLabelText('All mailboxes').click()
  await saveButton.click()
  await expect.poll(() => savedHours).toHaveLength(1)
  expect(savedHours[0]).toMatchObject({
    weeklyHours: { saturday: { enabled: true, windows: [{ startTime: '09:00', endTime: '17:00' }] } },
    busyAccountIds: [GMAIL.id],
  })

  await page.getByRole('tab', { name: /Links/ }).click()
  await page.getByRole('button', { name: 'New link' }).click()
  await userEvent.keyboard('Tea')
  await page.getByRole('button', { name: 'Cancel' }).click()
  // A typed name is enough to make "Cancel" ask first. Choosing to keep editing must leave the
  // form open with its text.
  await page.getByRole('button', { name: 'Keep editing' }).click()
  await expect.element(page.getByLabelText('Name', { exact: true })).toHaveValue('Tea')
})

test('a failure is visible after saving at the end of a long page', async () => {
  const saved = Promise.withResolvers<void>()
  const { savedHours } = await showPanel({ untilSaved: saved.promise })
  await page.getByRole('tab', { name: 'Hours' }).click()
  const addDay = page.getByRole('button', { name: 'Add a day' })
  // Twelve added days push the save button far below the top of the page, away from the place of
  // the message.
  for (let count = 0; count < 12; count++) await addDay.click()
  await saveButton.click()
  await expect.poll(() => savedHours).toHaveLength(1)
  // Rejected only after the request has arrived and waits for the promise. Without anyone waiting,
  // it would be reported as an unhandled rejection and fail the run.
  saved.reject(new Error('offline'))
  await expect.element(page.getByRole('alert')).toBeInViewport({ ratio: 1 })
})

test('hours are not saved while a time is invalid', async () => {
  const { savedHours } = await showPanel()
  await page.getByRole('tab', { name: 'Hours' }).click()
  await page.getByRole('checkbox', { name: 'Saturday' }).click()
  const start = page.getByLabelText('From', { exact: true }).first()
  // The first field belongs to Monday, while the valid change above concerns Saturday. One invalid
  // time has to hold back the whole schedule, including changes that are fine.
  await start.fill('25:00')
  await userEvent.keyboard('{Enter}')
  await saveButton.click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Enter a time such as 9:30')
  expect(savedHours).toEqual([])
  await start.fill('8')
  await userEvent.keyboard('{Enter}')
  await saveButton.click()
  // The short entry "8" is completed to "08:00". The expected array has one element, so this also
  // checks that only one save was sent.
  await expect
    .poll(() => savedHours)
    .toMatchObject([{ weeklyHours: { monday: { windows: [{ startTime: '08:00', endTime: '17:00' }] } } }])
})

test('after saving with Enter, the focus stays in the same field', async () => {
  // Turned on before the panel appears, so that it is already in place when the field loses the
  // focus.
  returnFocusToEnabled()
  const saved = Promise.withResolvers<void>()
  await showPanel({ untilSaved: saved.promise })
  await page.getByRole('tab', { name: 'Hours' }).click()
  const name = page.getByLabelText('Name', { exact: true })
  await name.fill('Office')
  await userEvent.keyboard('{Enter}')
  // Fields are disabled during a save, which takes the focus from them. Checking this first proves
  // that the focus really returns later and was not there all along.
  await expect.element(name).toBeDisabled()
  await expect.element(name).not.toHaveFocus()
  saved.resolve()
  await expect.element(name).toHaveFocus()
})

test('after saving with Enter from a time field, its list stays closed', async () => {
  returnFocusToEnabled()
  const saved = Promise.withResolvers<void>()
  await showPanel({ untilSaved: saved.promise })
  await page.getByRole('tab', { name: 'Hours' }).click()
  const start = page.getByLabelText('From', { exact: true }).first()
  await start.click()
  // The first Enter accepts the time, the second one saves.
  await userEvent.keyboard('8{Enter}{Enter}')
  await expect.element(start).toBeDisabled()
  await expect.element(start).not.toHaveFocus()
  saved.resolve()
  await expect.element(start).toHaveFocus()
  await expect.element(start).toHaveAttribute('aria-expanded', 'false')
  // Opening the list with a key shows that the attribute follows the list, so the "false" before
  // it was not just a fixed value.
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(start).toHaveAttribute('aria-expanded', 'true')
})

test('if the user types elsewhere while a link is saved, the focus stays there', async () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  const { created } = await showPanel({ untilSaved: promise })
  // Mounted next to the panel, as a field outside of it that the user can move to.
  showComponent(() => h('textarea', { 'aria-label': 'Elsewhere' }))
  await page.getByRole('button', { name: 'New link' }).click()
  await page.getByRole('textbox', { name: 'Name' }).fill('Tea')
  await saveButton.click()
  // The focus may move only once the request is under way. Otherwise the click could come before
  // the save has begun.
  await expect.poll(() => created).toEqual(['Tea'])
  const elsewhere = page.getByLabelText('Elsewhere')
  await elsewhere.click()
  resolve()
  // The form closes when the save is done, and this is the moment at which the panel could take
  // the focus. Checking the text area before that would prove nothing.
  await expect.element(page.getByRole('button', { name: 'New link' })).toBeVisible()
  await expect.element(elsewhere).toHaveFocus()
})
