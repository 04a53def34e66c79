/*
 * Runs the scheduling panel against a local backend whose stored data, failures and request log
 * the tests control, and checks that what the user sees agrees with what is stored. Nearly every
 * test starts with `openPanel`, which fills the backend, opens the panel in an effect scope and
 * waits for the first load. A test then calls panel actions, while `api`, `createLink` or
 * `scheduling` make changes as if from another device. Planned faults are used up request by
 * request, so they must be planned before the request they are meant for. Results of background
 * work are polled for, because no promise for it reaches the test.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick, ref, watch } from 'vue'
import { json } from '#local-backend/answers.ts'
import { cohostAccess } from '#local-backend/calendar/scheduling/cohost-access.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { SchedulingEventType, SchedulingHost } from '#shared/types/scheduling.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { openBookingLinks } from '#tests/support/store/open-booking-links.ts'
import { useBookingLink } from '../booking-link.ts'
import { cohostV2Gate } from './cohosting/cohost-gate.ts'
import { useInvites } from './cohosting/use-invites.ts'
import { addDraftHost, emptyRosterDraft } from './hosts/roster-draft.ts'
import { type SchedulingPanel, useSchedulingPanel } from './use-scheduling-panel.ts'

/**
 * The endpoint strings below serve as keys for planning a fault, giving a canned answer and
 * counting requests. `{id}` is a literal part of the key, so one entry covers the requests for
 * every id.
 */
const API = '/api/ai-calendar/scheduling'
const LINKS: Endpoint = `GET ${API}/event-types`
const LINK: Endpoint = `GET ${API}/event-types/{id}`
const INVITATIONS: Endpoint = `GET ${API}/host-invites`
const ADDRESSES: Endpoint = `GET ${API}/link-info`
const MEETING_APPS: Endpoint = `GET ${API}/video-providers`
const OTHERS_LINKS: Endpoint = `GET ${API}/cohosting`
const BOOKINGS: Endpoint = `GET ${API}/bookings`
const CHANGE_LINK: Endpoint = `PUT ${API}/event-types/{id}`
const DELETE_LINK: Endpoint = `DELETE ${API}/event-types/{id}`
const SCHEDULES: Endpoint = `GET ${API}/schedules`
const CHANGE_SCHEDULE: Endpoint = `PUT ${API}/schedules/{id}`
const INVITE: Endpoint = `POST ${API}/event-types/{id}/hosts`
const CANCEL: Endpoint = `DELETE ${API}/bookings/{id}`

/**
 * Index into the `weekly` array of the hours draft, which starts with Monday at 0, so Saturday is
 * 5.
 */
const SATURDAY = 5

/** `prepare` runs before the pages open. */
const openPanel = async ({
  cohostV2 = true,
  isOnScreen = () => true,
  prepare,
}: Readonly<{
  cohostV2?: boolean
  /**
   * Stands for whether the pages are visible. Tests that leave and return pass a function that
   * reads a ref, so that the panel can react to the change.
   */
  isOnScreen?: () => boolean
  /**
   * Data and faults that the very first load should meet belong here, since that load has already
   * happened by the time `openPanel` returns.
   */
  prepare?: (world: World) => Promise<unknown>
}> = {}) => {
  const world = await openBookingLinks(
    async () => ({ schedulingCohostV2Enabled: cohostV2 }) as UserCenterInfo,
  )
  // The feature has two switches: the user information tells the client about it, and this one
  // sets the backend's own access. Both get the same value, so that client and backend agree.
  world.backend.store.of(cohostAccess).isEnabled = cohostV2
  await prepare?.(world)
  // The panel runs in its own scope so that `close` can stop its watchers and effects while the
  // test continues.
  const pages = world.setUp(effectScope)
  const panel = pages.run(() => useSchedulingPanel(isOnScreen)) as SchedulingPanel
  const { state, hours } = panel
  // This waits for the links and for the feature gate, not for every list. Tests that depend on
  // schedules, bookings or co-hosted links finishing must poll for those themselves.
  await expect.poll(() => state.typesLoaded && panel.gate.state.value !== 'unknown').toBe(true)
  return {
    ...world,
    panel,
    state,
    editor: panel.editor,
    close: () => pages.stop(),
    // Searches the current list at each call, so it returns the link as it is after the latest
    // refresh. An object kept from an earlier call may be outdated.
    link(name = 'Call') {
      const link = state.eventTypes.find(other => other.name === name)
      if (!link) throw new Error(`There is no link ${name}`)
      return link
    },
    // Changes the draft in place, as the user's switch would. Nothing is stored until
    // `saveSchedule` runs.
    openSaturday(): void {
      const saturday = hours.draft.value.weekly[SATURDAY]
      if (saturday) saturday.enabled = true
    },
    isSaturdayOpen: () => hours.draft.value.weekly[SATURDAY]?.enabled,
    // Plans a definite answer from the server, as opposed to a lost one: the request has no effect
    // and the client knows it. Only the next `times` requests to the endpoint are refused, after
    // which it works again.
    refuse: (endpoint: Endpoint, times = 1) =>
      world.backend.faults.plan(
        endpoint,
        { answer: json({ status: 1, error_code: 'scheduling_conflict' }, 409) },
        times,
      ),
  }
}
type World = Awaited<ReturnType<typeof openBookingLinks>>

test('lists that could not be loaded without a network are loaded once the servers answer', async () => {
  const refused = { answer: json({ status: 1 }, 409) }
  const { panel, state, editor, link, backend, setUp, tellNetworkState } = await openPanel({
    async prepare({ backend, createLink }) {
      await createLink({ status: 'inactive' })
      for (const endpoint of [SCHEDULES, OTHERS_LINKS]) backend.faults.plan(endpoint, refused)
      // Two refusals: the first meets the opening load and the second meets the first
      // reconnection. The addresses therefore arrive with the second reconnection, which shows
      // that each one tries again whatever is still missing.
      backend.faults.plan(ADDRESSES, refused, 2)
    },
  })
  await expect.poll(() => [state.loading, panel.cohosting.loading]).toEqual([false, false])
  expect([state.schedulesLoaded, state.error]).toEqual([false, expect.any(String)])
  // Planned before the editor opens, because opening it requests the link's details and the
  // meeting apps, and `useInvites` requests the invitations.
  for (const endpoint of [LINK, INVITATIONS, MEETING_APPS]) backend.faults.plan(endpoint, refused)
  panel.openEditor(link())
  const invitations = setUp(() => useInvites({ disabled: () => false, onBusy() {} }))
  await expect.poll(() => [state.rosterLoadFailed, invitations.loadError !== '']).toEqual([true, true])
  const reconnect = async () => {
    tellNetworkState('offline')
    // Watchers run once per tick and compare the old value with the new one. Without this pause,
    // going offline and online again within one tick would look like no change.
    await nextTick()
    tellNetworkState('online')
  }
  await reconnect()
  await expect.poll(() => [state.schedulesLoaded, panel.cohosting.loaded]).toEqual([true, true])
  await expect.poll(() => [state.rosterLoadFailed, invitations.loaded]).toEqual([false, true])
  await expect.poll(() => state.videoProviders.length).toBeGreaterThan(0)
  // Besides clearing the errors, reconnecting must leave an open editor alone.
  expect([state.error, panel.cohosting.loadErrorKey, editor.isEditorOpen]).toEqual(['', '', true])
  // The second planned refusal has just been used up, so the addresses are still missing here.
  expect(state.linkInfo).toBeNull()
  await reconnect()
  await expect.poll(() => state.linkInfo).not.toBeNull()

  // Lists that have already been loaded can also fail.
  panel.closeEditor()
  backend.faults.plan(SCHEDULES, refused)
  await panel.refresh({ quiet: true })
  expect(state.error).toMatch(/./)
  await reconnect()
  await expect.poll(() => state.error).toBe('')
})

test("other people's links appear even if the backend reports the feature late", async () => {
  // The callback below reads this variable at each call, so assigning to it later changes what the
  // next request for user information returns.
  let info: UserCenterInfo | null = null
  const { scheduling, setUp, tellUserInfo } = await openBookingLinks(async () => info)
  scheduling.inviteUser({ owner: { name: 'Priya', address: 'priya@guest.example' }, name: 'Tea' })
  const { cohosting, gate, showTab } = setUp(() => useSchedulingPanel(() => true))
  showTab('invites')
  // Waiting for `off` makes sure that the panel has already acted on the missing information, so
  // the card can appear only through the later change.
  await expect.poll(() => gate.state.value).toBe('off')
  info = { schedulingCohostV2Enabled: true } as UserCenterInfo
  tellUserInfo()
  await expect.poll(() => cohosting.cards.length).toBe(1)
})

test('changes by others appear when the user returns to the pages', async () => {
  const isOnScreen = ref(true)
  const { panel, state, backend, scheduling, bookNextSlot, createLink, link, ...world } = await openPanel({
    isOnScreen: () => isOnScreen.value,
    prepare: ({ createLink }) => createLink({ minNoticeHours: 0 }),
  })
  const invite = (name: string) =>
    scheduling.inviteUser({ owner: { name: 'Priya', address: 'priya@guest.example' }, name })
  const countCards = () => panel.cohosting.cards.length
  await expect.poll(() => panel.cohosting.loaded).toBe(true)
  invite('Tea')
  panel.showTab('invites')
  await expect.poll(countCards).toBe(1)
  invite('Talk')
  // Opening the tab has loaded the first card. The second invitation came after that, so it needs
  // this explicit refresh.
  await panel.refreshAll()
  expect(countCards()).toBe(2)

  isOnScreen.value = false
  // Counted while the pages are hidden, as the starting point for the check after the return.
  const asked = backend.requests.to(BOOKINGS).length
  bookNextSlot(link().id, 'ada@guest.example')
  world.tellEventsChanged()
  await createLink({ name: 'Of the laptop' })
  isOnScreen.value = true
  await expect.poll(() => [state.bookings.length, state.eventTypes.length]).toEqual([1, 2])
  await panel.refreshBookings()
  // One of the two requests is the explicit refresh above. That leaves a single request for the
  // calendar event and the return together: the event must not cost an extra one while the pages
  // are hidden.
  expect(backend.requests.to(BOOKINGS)).toHaveLength(asked + 2)

  await createLink({ name: 'Elsewhere' })
  // The pages stay visible this time, so a change of accounts alone has to reload the links.
  world.tellAccountsChanged()
  await expect.poll(() => state.eventTypes.length).toBe(3)
})

test("on return, new links appear whatever has failed, and only the user's own failure stays visible", async () => {
  const isOnScreen = ref(true)
  const { panel, state, createLink, openSaturday, refuse } = await openPanel({
    isOnScreen: () => isOnScreen.value,
  })
  await expect.poll(() => state.loading).toBe(false)
  // Awaiting the creation between the two assignments also gives watchers time to notice that the
  // pages were hidden. Set back at once, the value would seem unchanged to them.
  const comeBackToNewLink = async (name: string) => {
    isOnScreen.value = false
    await createLink({ name })
    isOnScreen.value = true
    await expect.poll(() => state.eventTypes.some(link => link.name === name)).toBe(true)
  }
  // A failed load is the panel's own trouble, so a later successful load on return removes its
  // message.
  refuse(SCHEDULES)
  await panel.refresh({ quiet: true })
  expect(state.error).toMatch(/./)
  await comeBackToNewLink('Tea')
  expect(state.error).toBe('')

  // A refused save is different: the user's hours are still not stored, so reloading the lists
  // must not remove the message.
  openSaturday()
  refuse(CHANGE_SCHEDULE)
  await panel.saveSchedule()
  const told = state.error
  await comeBackToNewLink('Talk')
  expect([told, state.error]).toEqual([expect.stringMatching(/./), told])
})

test('a video app that was connected in the browser is available once the user is back', async () => {
  const isOnScreen = ref(true)
  const { panel, state, link, answerNext } = await openPanel({
    isOnScreen: () => isOnScreen.value,
    prepare: ({ createLink }) => createLink(),
  })
  const isZoomConnected = () => state.videoProviders.find(({ id }) => id === 'zoom')?.available
  panel.openEditor(link())
  await expect.poll(isZoomConnected).toBe(false)
  isOnScreen.value = false
  // Nothing else is awaited between hiding and showing, so without this tick the watcher would
  // miss the return.
  await nextTick()
  // Replaces the next answer with an entry that has no field for availability. The panel is
  // expected to read such an entry as available.
  answerNext(MEETING_APPS, { status: 0, data: { providers: [{ id: 'zoom' }] } })
  isOnScreen.value = true
  await expect.poll(isZoomConnected).toBe(true)
})

test.each<[string, Endpoint, (panel: SchedulingPanel, link: SchedulingEventType) => Promise<void>]>([
  ['a save of hours', CHANGE_SCHEDULE, panel => panel.saveSchedule()],
  ['the publication of a link', CHANGE_LINK, (panel, link) => panel.toggleTypeStatus(link)],
])('a refusal of %s is still shown after the lists have been refreshed', async (_, endpoint, save) => {
  const { panel, state, backend, link, openSaturday, refuse } = await openPanel({
    prepare: ({ createLink }) => createLink({ status: 'inactive' }),
  })
  await expect.poll(() => state.loading).toBe(false)
  const held = Promise.withResolvers<void>()
  // Holding back the bookings keeps the refresh unfinished while the action is refused. The
  // refresh then ends after the refusal, which is the order in which its clean-up could wipe the
  // message.
  backend.faults.plan(BOOKINGS, { heldUntil: held.promise })
  const refreshed = panel.refresh({ quiet: true })
  openSaturday()
  refuse(endpoint)
  // This has to finish although the refresh is still held. If saving waited for the refresh, the
  // test would never reach `held.resolve()`.
  await save(panel, link())
  const told = state.error
  held.resolve()
  await refreshed
  // `told` stands on both sides: the first entry proves that there was a message, the second that
  // exactly this message survived.
  expect([told, state.error]).toEqual([expect.stringMatching(/./), told])
})

test('a booking made while the bookings are being loaded appears too', async () => {
  const { panel, state, bookNextSlot, link, answerNext } = await openPanel({
    prepare: ({ createLink }) => createLink({ minNoticeHours: 0 }),
  })
  // The first request gets an empty list, as if the backend had read its data just before the
  // booking was made.
  answerNext(BOOKINGS, { status: 0, bookings: [] })
  void panel.refreshBookings()
  bookNextSlot(link().id, 'ada@guest.example')
  // Called while the first request is under way. Merely joining that request would leave the list
  // empty, so the panel has to ask once more.
  void panel.refreshBookings()
  await expect.poll(() => state.bookings.length).toBe(1)
})

test('new bookings appear while the user looks at the bookings, and only then are they requested', async () => {
  // Only the interval functions are replaced. `setTimeout` and promises keep running, so requests
  // can still complete.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const isOnScreen = ref(true)
  const { panel, state, backend, bookNextSlot, link } = await openPanel({
    isOnScreen: () => isOnScreen.value,
    prepare: ({ createLink }) => createLink({ minNoticeHours: 0 }),
  })
  panel.showTab('bookings')
  await panel.refreshBookings()
  bookNextSlot(link().id, 'ada@guest.example')
  // One minute is enough for the panel to ask by itself. The earlier explicit refresh came before
  // the booking and cannot have found it.
  vi.advanceTimersByTime(60_000)
  await expect.poll(() => state.bookings.length).toBe(1)

  isOnScreen.value = false
  // Gives the panel time to notice that it is hidden before the clock moves on.
  await nextTick()
  const asked = backend.requests.to(BOOKINGS).length
  vi.advanceTimersByTime(600_000)
  await panel.refreshBookings()
  // Ten minutes have passed without a request from the timer, so the single new one is the
  // explicit refresh. That call still works while the pages are hidden.
  expect(backend.requests.to(BOOKINGS)).toHaveLength(asked + 1)
})

test('a link can be created, renamed and deleted, and a refusal keeps the typed text', async () => {
  const { panel, state, editor, link, api, refuse } = await openPanel()
  panel.openEditor()
  await panel.saveType()
  expect([state.error, editor.isEditorOpen]).toEqual(['Give the link a name.', true])
  editor.draft.name = 'First talk'
  // The limit per day belongs to the advanced part of the form. An error there would be invisible
  // while that part is folded, so the failed save has to unfold it.
  editor.draft.maxBookingsPerDay = 'some'
  // Typing clears the earlier message through a watcher, which needs a tick. It must not unfold
  // the advanced part, which happens only when a save finds the error.
  await nextTick()
  expect([state.error, editor.showAdvanced]).toEqual(['', false])
  await panel.saveType()
  expect([state.error, editor.showAdvanced]).toEqual([expect.stringMatching(/./), true])
  editor.draft.maxBookingsPerDay = ''
  await panel.saveType()
  // The address is derived from the name: `First talk` becomes `first-talk`.
  expect([state.error, editor.isEditorOpen, link('First talk').slug]).toEqual(['', false, 'first-talk'])
  expect(useAppToast().toasts.value[0]?.text).toBe('Booking link saved')

  panel.openEditor(link('First talk'))
  editor.draft.name = 'Talk'
  // One refusal, so the same save succeeds at the second attempt without the user typing anything
  // again.
  refuse(CHANGE_LINK)
  await panel.saveType()
  expect([state.error, editor.draft.name]).toEqual([expect.stringContaining('has changed'), 'Talk'])
  await panel.saveType()
  // Renaming leaves the address as it was. `Talk` still has `first-talk`, so addresses that were
  // already handed out keep working.
  expect((await api.listSchedulingEventTypes()).map(({ name, slug }) => [name, slug])).toEqual([
    ['Talk', 'first-talk'],
  ])
  await panel.confirmDeleteType(link('Talk').id)
  expect(state.eventTypes).toEqual([])

  // The list does not contain this link yet, as after a save whose answer was lost.
  await api.createSchedulingEventType({ name: 'Talk' })
  panel.openEditor()
  editor.draft.name = 'Talk'
  await panel.saveType()
  expect(state.error).toContain('Another of your links has this address')
  // A different address resolves the conflict, and as above the message goes as soon as the field
  // changes, before the next save.
  editor.draft.slug = 'second-talk'
  await nextTick()
  expect(state.error).toBe('')
})

test('changes made elsewhere to a link are kept when it is saved here', async () => {
  const { panel, editor, link, api, backend } = await openPanel({
    prepare: ({ createLink }) => createLink({ name: 'Call', durationMinutes: 30, minNoticeHours: 4 }),
  })
  const { id } = link()
  const readStored = async () => {
    const { description, durationMinutes, locationType, locationValue } = await api.getSchedulingEventType(id)
    return [description, durationMinutes, locationType, locationValue]
  }
  panel.openEditor(link())
  // The user changes only the duration, from 30 to 60. The other device also changes the duration,
  // to 45, along with three other fields.
  editor.draft.durationMinutes = 60
  await api.updateSchedulingEventType(id, {
    description: 'Bring photographs',
    durationMinutes: 45,
    locationType: 'in_person',
    locationValue: 'Quay 2',
  })
  // The client sends the request twice.
  backend.faults.plan(CHANGE_LINK, { cutAfterBytes: 0 }, 2)
  // The change reaches the backend but its answer is lost, so the editor stays open. Of the two
  // durations, the user's 60 wins, while the fields that the user did not touch keep the other
  // device's values.
  await panel.saveType()
  expect(editor.isEditorOpen).toBe(true)
  expect(await readStored()).toEqual(['Bring photographs', 60, 'in_person', 'Quay 2'])
  // 30 is the value the link had when the editor opened. Compared with that old state nothing
  // seems changed, and a save that sent only such differences would leave 60 in the backend. The
  // duration has to be sent again after a save with an unknown outcome.
  editor.draft.durationMinutes = 30
  await panel.saveType()
  expect(await readStored()).toEqual(['Bring photographs', 30, 'in_person', 'Quay 2'])
})

test('a link that was deleted elsewhere during editing can be saved as a new one', async () => {
  const { panel, state, editor, link, api } = await openPanel({ prepare: ({ createLink }) => createLink() })
  panel.openEditor(link())
  editor.draft.description = 'Bring photographs'
  await api.deleteSchedulingEventType(link().id)
  await panel.saveType()
  expect([state.error, editor.isEditorOpen]).toEqual(['This booking link no longer exists.', true])
  // The first attempt tells the user that the link is gone and keeps the text. The second one is
  // then taken as the wish to create it again.
  await panel.saveType()
  expect([state.error, editor.isEditorOpen]).toEqual(['', false])
  // Matching against an array also checks its length, so the link exists exactly once.
  expect(await api.listSchedulingEventTypes()).toMatchObject([
    { name: 'Call', description: 'Bring photographs' },
  ])
})

test('a new link whose answer was lost is created once, even if it is saved again under another name', async () => {
  const { panel, state, editor, api, backend } = await openPanel()
  panel.openEditor()
  editor.draft.name = 'Talk'
  // One lost answer is enough for the save to fail, unlike the changes of links, which need two.
  // The client does not send a creation again by itself, as that could create a second link.
  backend.faults.plan(`POST ${API}/event-types`, { cutAfterBytes: 0 })
  await panel.saveType()
  expect([state.error, editor.isEditorOpen]).toEqual([expect.stringMatching(/./), true])
  // The link `Talk` exists by now, though the editor does not know it. Saving under another name
  // must find that link and rename it, not add one.
  editor.draft.name = 'Long talk'
  // The name has to be read before the first wait inside `saveType`. Otherwise the emptied field
  // below would be saved or rejected in place of `Long talk`.
  const saving = panel.saveType()
  // The user continues to type while the list of links is loading.
  editor.draft.name = ''
  await saving
  expect([state.error, editor.isEditorOpen]).toEqual(['', false])
  expect((await api.listSchedulingEventTypes()).map(({ name }) => name)).toEqual(['Long talk'])
})

test('a new schedule whose answer was lost is created once', async () => {
  const { panel, state, api, backend, openSaturday } = await openPanel()
  backend.faults.plan(`POST ${API}/schedules`, { cutAfterBytes: 0 })
  panel.openEditor()
  panel.startScheduleFromEditor()
  panel.hours.draft.value.name = 'Weekends'
  await panel.saveSchedule()
  // The page stays in its state of creating a schedule, so the next save continues the same
  // attempt.
  expect([state.error, state.creatingSchedule]).toEqual([expect.stringMatching(/./), true])
  // The second attempt differs from the lost one. It must find the schedule that was created and
  // bring it up to date, so that Saturday is open in the single stored copy.
  openSaturday()
  await panel.saveSchedule()
  const made = (await api.listSchedulingSchedules()).filter(({ name }) => name === 'Weekends')
  expect(made.map(({ weeklyHours }) => weeklyHours.saturday?.enabled)).toEqual([true])
  // The schedule was started from the editor, so the link's draft takes its id, which must be that
  // of the schedule actually stored.
  expect([state.error, panel.editor.draft.availabilityScheduleId]).toEqual(['', made[0]?.id])
})

test('an additional schedule whose answer was lost is created once, and the next one is another', async () => {
  const { panel, state, api, backend } = await openPanel()
  const lose = () => backend.faults.plan(`POST ${API}/schedules`, { cutAfterBytes: 0 })
  const names = async () => (await api.listSchedulingSchedules()).map(({ name }) => name)
  const [first] = await names()
  lose()
  await panel.createSchedule({ additional: true })
  expect(state.error).toMatch(/./)
  // Repeats the lost attempt. The backend already has `Schedule 2`, and the panel must recognise
  // it as the result and not add a third one.
  await panel.createSchedule({ additional: true })
  expect([state.error, await names()]).toEqual(['', [first, 'Schedule 2']])

  lose()
  await panel.createSchedule({ additional: true })
  // Here the refresh shows the user `Schedule 3`, which settles the lost attempt. The next call is
  // therefore a new wish and makes `Schedule 4`.
  await panel.refresh()
  await panel.createSchedule({ additional: true })
  expect(await names()).toEqual([first, 'Schedule 2', 'Schedule 3', 'Schedule 4'])
})

test('a link keeps its own schedule when the schedules cannot be loaded', async () => {
  const { panel, state, editor, link, api } = await openPanel({
    async prepare({ api, createLink, backend }) {
      const { id } = await api.createSchedulingSchedule({ name: 'Evenings' })
      await createLink({ availabilityScheduleId: id })
      // Nine refusals keep the schedules unavailable beyond the first load, so that later requests
      // in this test are refused too.
      backend.faults.plan(SCHEDULES, { answer: json({ status: 1 }, 409) }, 9)
    },
  })
  const { t } = i18n.global
  const words = [t('calendar.scheduling.tabs.availability'), t('calendar.scheduling.loadFailed')]
  // The message names the list that is missing and then says that loading failed, joined with a
  // dot.
  expect([state.schedulesLoaded, state.error]).toEqual([false, words.join(' · ')])
  const { id, availabilityScheduleId } = link()
  panel.openEditor(link())
  editor.draft.name = 'Late call'
  await panel.saveType()
  const saved = await api.getSchedulingEventType(id)
  expect(saved).toMatchObject({ name: 'Late call', availabilityScheduleId })
  // Guards the comparison above: if the id were missing on both sides, that check would prove
  // nothing.
  expect(availabilityScheduleId).toBeTruthy()
})

test('saved hours stay on screen if the list cannot be loaded afterwards', async () => {
  const { panel, state, openSaturday, isSaturdayOpen, refuse } = await openPanel()
  const { hours } = panel
  openSaturday()
  refuse(CHANGE_SCHEDULE)
  await panel.saveSchedule()
  // After the refusal the hours count as unsaved, which keeps the draft from being overwritten.
  expect([state.error, hours.isDirty.value]).toEqual([expect.stringMatching(/./), true])

  // The save itself now succeeds, but every reload after it fails. The panel must take the saved
  // hours from the save and not fall back to the last list it loaded.
  refuse(SCHEDULES, 9)
  await panel.saveSchedule()
  expect([isSaturdayOpen(), hours.isDirty.value]).toEqual([true, false])
  await panel.refresh()
  expect(isSaturdayOpen()).toBe(true)
})

test('unsaved hours stay with their schedule, whatever happens to the schedules elsewhere', async () => {
  const { panel, api, openSaturday, isSaturdayOpen } = await openPanel()
  const listOpenOnSaturday = async () =>
    (await api.listSchedulingSchedules())
      .filter(({ weeklyHours }) => weeklyHours.saturday?.enabled)
      .map(({ name }) => name)
  const [first] = await api.listSchedulingSchedules()
  // The draft belongs to the default schedule that is currently shown.
  openSaturday()
  // Another schedule becomes the default elsewhere. If the panel followed the default after the
  // refresh, Saturday would be saved to `Evenings`.
  const { id } = await api.createSchedulingSchedule({ name: 'Evenings', isDefault: true })
  await panel.refresh()
  await panel.saveSchedule()
  expect(await listOpenOnSaturday()).toEqual([first?.name])

  panel.selectSchedule(id)
  openSaturday()
  await api.updateSchedulingSchedule(first?.id ?? '', { isDefault: true })
  // This time the edited schedule itself disappears. Saving must neither fail nor write to the
  // remaining schedule, so `Evenings` is created again with the user's hours.
  await api.deleteSchedulingSchedule(id)
  await panel.refresh()
  await panel.saveSchedule()
  expect([panel.state.error, isSaturdayOpen()]).toEqual(['', true])
  expect(await listOpenOnSaturday()).toEqual([first?.name, 'Evenings'])
})

test('changes made elsewhere to a schedule are kept when its hours are saved here, also on a second attempt', async () => {
  const { panel, api, openSaturday, backend } = await openPanel()
  const [first] = await api.listSchedulingSchedules()
  const { id = '', weeklyHours = {} } = first ?? {}
  const closedOn = (date: string) => ({ date, available: false, windows: [] })
  // Both dates are loaded before the user edits, so the panel can later tell a date that the user
  // removed from one that was added elsewhere.
  await api.updateSchedulingSchedule(id, { dateOverrides: ['2027-05-03', '2027-05-04'].map(closedOn) })
  await panel.refresh()
  const { overrides } = panel.hours.draft.value
  // Replaces the first date: 3 May is removed and 5 May is added, while 4 May stays.
  overrides.splice(0, 1, { ...closedOn('2027-05-05'), windows: [] })
  openSaturday()

  // The other device still sends 3 May and adds 2 August. It also changes the name and closes
  // Friday, none of which the user has touched here.
  await api.updateSchedulingSchedule(id, {
    name: 'Summer',
    weeklyHours: { ...weeklyHours, friday: { enabled: false, windows: [] } },
    dateOverrides: ['2027-05-03', '2027-05-04', '2027-08-02'].map(closedOn),
  })
  // This object is used again after the failed save, so that save has to leave the draft in place.
  // With a fresh draft, the later change would go to an object that no longer belongs to it.
  const [monday] = panel.hours.draft.value.weekly
  if (monday) monday.enabled = false
  // The client sends the request twice.
  backend.faults.plan(CHANGE_SCHEDULE, { cutAfterBytes: 0 }, 2)
  await panel.saveSchedule()
  expect(panel.hours.isDirty.value).toBe(true)
  // The first attempt has stored Monday as closed, although its answer was lost. Opening it again
  // must therefore be sent, whatever the panel last loaded.
  if (monday) monday.enabled = true
  await panel.saveSchedule()
  const [saved] = await api.listSchedulingSchedules()
  expect(saved?.name).toBe('Summer')
  expect(saved?.weeklyHours).toMatchObject({
    monday: { enabled: true },
    friday: { enabled: false },
    saturday: { enabled: true },
  })
  // The user's two changes are applied to the newest stored list: 3 May goes, 5 May is added, and
  // 4 May and 2 August stay.
  expect(saved?.dateOverrides.map(({ date }) => date)).toEqual(['2027-05-04', '2027-05-05', '2027-08-02'])
})

test('a schedule whose time zone was changed elsewhere keeps the new zone when it becomes the default here', async () => {
  const { panel, state, api } = await openPanel({
    prepare: ({ api }) => api.createSchedulingSchedule({ name: 'Evenings', timezone: 'Europe/Oslo' }),
  })
  const evenings = state.schedules.find(({ name }) => name === 'Evenings')?.id ?? ''
  // The hours draft now holds the zone that was loaded, Oslo. Making the schedule the default must
  // not send that outdated value along.
  panel.selectSchedule(evenings)
  await api.updateSchedulingSchedule(evenings, { timezone: 'Asia/Tokyo' })
  await panel.makeScheduleDefault()
  const stored = (await api.listSchedulingSchedules()).find(({ id }) => id === evenings)
  expect(stored).toMatchObject({ isDefault: true, timezone: 'Asia/Tokyo' })
})

test('unsaved hours prevent choosing another schedule until they are changed back', async () => {
  const { panel, state, openSaturday } = await openPanel({
    prepare: ({ api }) => api.createSchedulingSchedule({ name: 'Evenings' }),
  })
  const evenings = state.schedules.find(({ name }) => name === 'Evenings')?.id ?? ''
  openSaturday()
  await nextTick()
  // The refusal comes before anything changes, so the unsaved hours stay with their schedule.
  panel.selectSchedule(evenings)
  expect(state.error).toBe('Save the hours that you have changed first.')
  // Sets the draft back to the stored hours even though it has changes. Once nothing is unsaved,
  // the message has no reason left and goes by itself.
  panel.syncScheduleDraft({ force: true })
  await nextTick()
  expect(state.error).toBe('')
  panel.selectSchedule(evenings)
  expect(panel.activeSchedule.value?.id).toBe(evenings)
})

test('a schedule that was deleted elsewhere disappears when the user deletes it too', async () => {
  const { panel, state, api } = await openPanel({
    prepare: ({ api }) => api.createSchedulingSchedule({ name: 'Evenings' }),
  })
  const evenings = state.schedules.find(({ name }) => name === 'Evenings')
  panel.selectSchedule(evenings?.id ?? '')
  // Stands for the open question whether to delete the selected schedule.
  state.pendingScheduleDelete = true
  await api.deleteSchedulingSchedule(evenings?.id ?? '')
  await panel.deleteSchedule()
  // The schedule is gone, which is what the user wanted, so finding it missing counts as success.
  // One schedule remains, no error is shown and the question is closed.
  expect([state.schedules.length, state.error, state.pendingScheduleDelete]).toEqual([1, '', false])
})

test('the question whether to delete a schedule does not move on to a new one', async () => {
  const { panel, state } = await openPanel({
    prepare: ({ api }) => api.createSchedulingSchedule({ name: 'Evenings' }),
  })
  panel.selectSchedule(state.schedules.find(({ name }) => name === 'Evenings')?.id ?? '')
  state.pendingScheduleDelete = true
  await panel.createSchedule({ additional: true })
  // Three schedules: the initial one, `Evenings` and the new one. If the question stayed open,
  // confirming it could delete the schedule that was just created.
  expect([state.schedules.length, state.pendingScheduleDelete]).toEqual([3, false])
})

test('closing asks about a changed link, an added host and changed hours', async () => {
  const { panel, editor, link, openSaturday } = await openPanel({
    prepare: ({ createLink }) => createLink(),
  })
  const { confirmSchedulingLeave } = useBookingLink()
  panel.openEditor(link())
  // An invitation has changed the status, not the user.
  panel.applyHostUpdate({ ...link(), status: 'inactive' })
  // Each entry makes one kind of unsaved change, so a kind that the check overlooked would fail in
  // its own round.
  const changes: readonly (() => void)[] = [
    () => {
      panel.openEditor(link())
      editor.draft.name = 'Talk'
    },
    () => {
      panel.openEditor(link())
      panel.roster.draft = addDraftHost(emptyRosterDraft, [], 'ada@guest.example')
    },
    openSaturday,
  ]
  for (const change of changes) {
    // Before each change leaving is allowed without a question. In the first round this also
    // covers the status that was changed from outside.
    expect(await confirmSchedulingLeave()).toBe(true)
    change()
    // Not awaited, because the promise waits for the user's answer to the question.
    const leaving = confirmSchedulingLeave()
    await expect.poll(() => editor.discardPromptOpen).toBe(true)
    // `false` means that the user keeps the changes, so leaving is refused and the editor has to
    // be closed by the test.
    editor.answerDiscardPrompt(false)
    expect(await leaving).toBe(false)
    panel.closeEditor()
  }
})

test('closing does not ask to discard changes that are being saved, even if saving fails', async () => {
  const { panel, state, editor, link, refuse } = await openPanel({
    prepare: ({ createLink }) => createLink(),
  })
  const { confirmSchedulingLeave } = useBookingLink()
  panel.openEditor(link())
  editor.draft.name = 'Talk'
  // Refuses the first save only, so the second half of the test sees one that succeeds.
  refuse(CHANGE_LINK)
  const saving = panel.saveType()
  // By now the user may be typing in another screen, where a question would take the focus.
  expect(await confirmSchedulingLeave()).toBe(false)
  await saving
  expect([editor.discardPromptOpen, editor.isEditorOpen, state.error]).toEqual([
    false,
    true,
    expect.stringMatching(/./),
  ])

  // Not awaited, so that the user asks to leave while this save is running.
  void panel.saveType()
  // Text typed after saving must not be published.
  editor.draft.name = ''
  const leaving = confirmSchedulingLeave()
  expect(editor.discardPromptOpen).toBe(false)
  // The save has succeeded, so leaving is allowed, although the name field was emptied in the
  // meantime. The stored name is the one from the moment of saving.
  expect(await leaving).toBe(true)
  expect(link('Talk').id).toBeTruthy()
})

test('every failed cancellation is reported, even after the pages were closed', async () => {
  const { panel, close, refuse } = await openPanel()
  refuse(CANCEL, 3)
  // Closing happens while this request is under way. A message in the panel's own state would no
  // longer be seen, so the failure has to appear as a toast.
  const cancelling = panel.cancelBooking('tea')
  close()
  await cancelling
  // These two are started after closing and fail as well. Three equal texts are expected, so
  // toasts with the same words must not be merged.
  for (const id of ['lunch', 'tea']) await panel.cancelBooking(id)
  const text = i18n.global.t('calendar.scheduling.cancelBookingFailed')
  expect(useAppToast().toasts.value).toMatchObject([{ text }, { text }, { text }])
})

test('an action that succeeded although its answer was lost is not shown as failed once the lists contain the result', async () => {
  const { panel, state, backend, link } = await openPanel({
    async prepare({ createLink, bookNextSlot }) {
      const { id } = await createLink({ minNoticeHours: 0 })
      bookNextSlot(id, 'ada@guest.example')
    },
  })
  for (const endpoint of [CANCEL, CHANGE_LINK, DELETE_LINK])
    for (const drop of ['after-effect', 'before-effect'] as const) backend.faults.plan(endpoint, { drop })
  await panel.cancelBooking(state.bookings[0]?.id ?? '')
  // The list has not been loaded again, so it still shows the state before the cancellation
  // together with the error.
  expect([state.bookings[0]?.status, state.error]).toEqual(['confirmed', expect.stringMatching(/./)])
  await panel.refreshBookings()
  expect([state.bookings[0]?.status, state.error]).toEqual(['cancelled', ''])

  await panel.toggleTypeStatus(link())
  expect([link().status, state.error]).toEqual(['active', expect.stringMatching(/./)])
  // `keepsRefusal` normally protects the message of a failed action. It has to go here all the
  // same, because the new list shows that the link has the status the user wanted.
  await panel.refresh({ quiet: true, keepsRefusal: true })
  expect([link().status, state.error]).toEqual(['inactive', ''])

  await panel.confirmDeleteType(link().id)
  expect([state.eventTypes.length, state.error]).toEqual([1, expect.stringMatching(/./)])
  await panel.refresh({ quiet: true, keepsRefusal: true })
  // The missing link proves that the deletion worked, so its error is withdrawn in the same way.
  expect([state.eventTypes.length, state.error]).toEqual([0, ''])
})

test('a link that cannot be published says why, and its switch returns', async () => {
  const { panel, state, link, refuse, usageEvents } = await openPanel({
    cohostV2: false,
    async prepare({ createLink, scheduling, addColleague }) {
      await createLink({ name: 'Alone', status: 'inactive', assignmentMode: 'collective' })
      const { id } = await createLink({ name: 'Waiting', status: 'inactive' })
      // The invited host is required and has not accepted, which is what prevents publication of
      // this link.
      scheduling.inviteHost(id, addColleague('Elif'), 'required')
      await createLink({ status: 'inactive' })
    },
  })
  // A single refusal for three attempts. It is left for `Call`, which shows that `Alone` and
  // `Waiting` are stopped without sending a change.
  refuse(CHANGE_LINK)
  for (const [name, reason] of [
    ['Alone', 'lacks a host'],
    ['Waiting', 'accepted yet'],
    ['Call', 'has changed'],
  ] as const) {
    const toggling = panel.toggleTypeStatus(link(name))
    // While the request runs, the switch already shows the wanted position. It falls back to the
    // stored status when the attempt fails.
    expect(panel.statusOf(link(name))).toBe('active')
    await toggling
    expect([panel.statusOf(link(name)), state.error]).toEqual(['inactive', expect.stringContaining(reason)])
  }
  await panel.toggleTypeStatus(link())
  expect([link().status, state.error]).toEqual(['active', ''])
  const failures = usageEvents.filter(([name]) => name === 'calendar_event_type_toggled_failed')
  // The reasons are in the order of the loop: no second host, a missing acceptance, and the
  // server's own error code. The successful attempt at the end adds no entry.
  expect(failures.map(([, properties]) => properties)).toEqual(
    ['configuration', 'consent', 'scheduling_conflict'].map(reason => ({ on: true, reason })),
  )
})

test.each(['toggleTypeStatus', 'confirmDeleteType'] as const)(
  'the card of a link that was deleted elsewhere goes when %s meets that',
  async action => {
    const { panel, state, link, api } = await openPanel({ prepare: ({ createLink }) => createLink() })
    // Kept before the deletion, because the action needs the link as the user's outdated card
    // still shows it.
    const gone = link()
    await api.deleteSchedulingEventType(gone.id)
    if (action === 'toggleTypeStatus') await panel.toggleTypeStatus(gone)
    else await panel.confirmDeleteType(gone.id)
    expect([state.eventTypes, state.error]).toEqual([[], 'This booking link no longer exists.'])
  },
)

/**
 * An invited host who has not answered yet, hence `pending` without a time of response. The tests
 * use it as a change that reaches the panel but not the backend.
 */
const HOST: SchedulingHost = {
  dorov_id: 'ben',
  calendar_id: 'ben',
  display_name: 'Ben',
  role: 'required',
  status: 'pending',
  invited_at: '2027-03-08T10:00:00Z',
  responded_at: null,
}

test.each<[string, (panel: SchedulingPanel, link: SchedulingEventType) => void]>([
  ['a link', (panel, link) => panel.applyHostUpdate({ ...link, name: 'Renamed elsewhere' })],
  ['a host', (panel, { id }) => panel.patchHost(id, HOST)],
])('a list requested before a change of %s does not undo the change', async (_, change) => {
  const { panel, state, link, api, backend } = await openPanel({ prepare: ({ createLink }) => createLink() })
  const { promise, resolve } = Promise.withResolvers<void>()
  // The stored state, which stays the same throughout the test since `change` touches only the
  // panel.
  const old = await api.listSchedulingEventTypes()
  const asked = backend.requests.to(LINKS).length
  // The held answer is an empty list. Accepting it would remove the link, so an outdated answer is
  // easy to recognise.
  backend.faults.plan(LINKS, {
    heldUntil: promise,
    answer: json({ status: 0, data: { event_types: [] } }),
  })
  const refreshing = panel.refresh()
  // The change must come after the request has been sent. Earlier, the answer would not count as
  // outdated.
  await backend.requests.waitFor(LINKS, asked + 1)
  change(panel, link())
  resolve()
  await refreshing
  // The outdated answer was ignored, and the list was requested again.
  expect(state.eventTypes).toEqual(old)
  expect(backend.requests.to(LINKS)).toHaveLength(asked + 2)
  expect(state.loading).toBe(false)
})

test('the later of two refreshes counts, whichever answer arrives last', async () => {
  const { panel, state, backend, createLink } = await openPanel()
  const { promise, resolve } = Promise.withResolvers<void>()
  const asked = backend.requests.to(LINKS).length
  // The first refresh will end late and with an error, so accepting it would leave a visible
  // message.
  backend.faults.plan(LINKS, { heldUntil: promise, answer: json({ status: 1 }, 409) })
  const first = panel.refresh()
  await backend.requests.waitFor(LINKS, asked + 1)
  await createLink()
  await panel.refresh({ quiet: true })
  // The quiet refresh also ends the loading state that the first one began, although the first is
  // still waiting for its answer.
  expect([state.eventTypes.length, state.loading]).toEqual([1, false])
  resolve()
  await first
  expect([state.eventTypes.length, state.error]).toEqual([1, ''])
})

test('the hosts of an edited link stay, even if a new list of links does not contain them', async () => {
  const { panel, link, scheduling, answerNext } = await openPanel({
    async prepare({ createLink, api }) {
      const { id } = await createLink({ assignmentMode: 'collective', status: 'inactive' })
      await api.addSchedulingCohost(id, { email: 'ada@guest.example' })
    },
  })
  panel.openEditor(link())
  // Removes the hosts from each link, as in a list that leaves them out. The editor must then keep
  // the hosts it already knows.
  const links = scheduling.listLinks().map(({ hosts: _, ...unhosted }) => unhosted)
  answerNext(LINKS, { status: 0, data: { event_types: links } })
  await panel.refresh({ quiet: true })
  expect(panel.editedHosts.value).toHaveLength(2)
})

test('a link with hosts is saved only once, when it is known how its hosts take part', async () => {
  const { promise, resolve } = Promise.withResolvers<UserCenterInfo>()
  // `openPanel` cannot be used here, because it waits until the gate is known, and this test needs
  // the time before that.
  const { api, setUp } = await openBookingLinks(() => promise)
  const { editor, gate, saveType, openEditor } = setUp(() => useSchedulingPanel(() => true))
  openEditor()
  Object.assign(editor.draft, { name: 'Together', assignmentMode: 'collective' })
  await saveType()
  // Nothing is created and the editor stays open, so the user can save again once the gate is
  // known.
  expect([await api.listSchedulingEventTypes(), editor.isEditorOpen]).toEqual([[], true])
  resolve({ schedulingCohostV2Enabled: true } as UserCenterInfo)
  await gate.resolved()
  // Two saves at the same moment, as after a double click. The second must not create another
  // link.
  await Promise.all([saveType(), saveType()])
  expect([(await api.listSchedulingEventTypes()).length, editor.isEditorOpen]).toEqual([1, false])
})

test('a new link with hosts is created once, even if an invitation is refused at first', async () => {
  const { panel, editor, state, api, refuse } = await openPanel()
  panel.openEditor()
  Object.assign(editor.draft, { name: 'Together', assignmentMode: 'collective' })
  panel.roster.draft = addDraftHost(emptyRosterDraft, [], 'ada@guest.example')
  // The link is created first and its hosts are invited afterwards, so this refusal leaves a
  // stored link without Ada.
  refuse(INVITE)
  await panel.saveType()
  // The error belongs to Ada's row, and saving has ended so that the user can try again.
  expect([editor.isEditorOpen, panel.roster.rowErrors.size, state.savingType]).toEqual([true, 1, false])
  // Must continue with the link from the first attempt and send only what is missing. Creating
  // again would leave two links named `Together`.
  await panel.saveType()
  expect(editor.isEditorOpen).toBe(false)
  const links = await api.listSchedulingEventTypes()
  expect(links.map(({ name, hosts }) => [name, hosts?.length])).toEqual([['Together', 2]])
})

test('after creating a schedule for a link, the editor returns with all edits', async () => {
  const { panel, state, editor, openSaturday, api } = await openPanel()
  panel.openEditor()
  editor.draft.name = 'Weekend call'
  panel.startScheduleFromEditor()
  // The tabs are locked during the detour, so the user cannot wander off while the link's draft is
  // waiting.
  expect([state.tab, editor.isEditorOpen, panel.areTabsLocked.value]).toEqual(['availability', false, true])
  openSaturday()
  panel.hours.draft.value.name = 'Weekends'
  await panel.saveSchedule()
  const made = (await api.listSchedulingSchedules()).find(({ name }) => name === 'Weekends')
  expect([state.tab, editor.isEditorOpen, editor.draft.name]).toEqual(['types', true, 'Weekend call'])
  expect([editor.draft.availabilityScheduleId, made?.weeklyHours.saturday?.enabled]).toEqual([made?.id, true])
})

test('a request to show an invitation opens its card, but never closes the editor', async () => {
  const owner = { name: 'Priya', address: 'priya@guest.example' }
  let id = ''
  const { panel, state } = await openPanel({
    async prepare({ scheduling }) {
      id = scheduling.inviteUser({ owner, name: 'Tea' })
    },
  })
  const { requestBookingSettings } = useBookingLink()
  panel.openEditor()
  requestBookingSettings('cohost', id)
  // The request is cleared although it was not followed. Left in place, it would move the user
  // away later, when the editor closes.
  await expect.poll(() => useBookingLink().bookingSettingsRequest).toBeNull()
  expect(state.tab).toBe('types')
  panel.closeEditor()
  // The same request works once no editor is open, so the earlier one was declined because of the
  // editor and not the id.
  requestBookingSettings('cohost', id)
  await expect.poll(() => state.cohostFocusId).toBe(id)
  expect([state.tab, panel.cohosting.cards.length]).toEqual(['invites', 1])
})

test('a request that opens the booking pages waits until its card is loaded', async () => {
  const owner = { name: 'Priya', address: 'priya@guest.example' }
  const { panel, state } = await openPanel({
    async prepare({ scheduling, setUp }) {
      const id = scheduling.inviteUser({ owner, name: 'Tea' })
      scheduling.takeOwnStep(id, 'accept')
      // The pages have been opened before.
      await setUp(cohostV2Gate).resolved()
      // Made before the panel exists, so the panel has to pick up a request that is already
      // waiting.
      useBookingLink().requestBookingSettings('cohost', id)
    },
  })
  const seenCards: number[] = []
  // Records how many cards exist at the very moment the focus is set. `sync` prevents later
  // loading from hiding a focus that came too early, and `immediate` covers a focus set before
  // this watcher started. The expected `[1]` means one focus, with the card present.
  watch(
    () => state.cohostFocusId,
    id => id && seenCards.push(panel.cohosting.cards.length),
    { flush: 'sync', immediate: true },
  )
  await expect.poll(() => seenCards).toEqual([1])
  // The invitation has already been accepted, so its card is marked as new but adds nothing to the
  // badge.
  expect([panel.cohosting.cards[0]?.isNew, panel.cohosting.badge]).toEqual([true, 0])
})

test('a successful action shows its result even if the lists cannot be loaded afterwards', async () => {
  const { panel, state, editor, link, refuse } = await openPanel({
    async prepare({ createLink, bookNextSlot }) {
      const { id } = await createLink({ minNoticeHours: 0 })
      bookNextSlot(id, 'ada@guest.example')
      bookNextSlot(id, 'ben@guest.example')
    },
  })
  // Each call refuses one load of each list, so it is repeated before every action. What the lists
  // show afterwards has to come from the action itself.
  const failLists = (): void => {
    for (const endpoint of [LINKS, BOOKINGS]) refuse(endpoint)
  }
  failLists()
  panel.openEditor()
  editor.draft.name = 'Talk'
  await panel.saveType()
  expect(state.eventTypes.map(({ name }) => name)).toEqual(['Call', 'Talk'])

  const [ada, ben] = state.bookings
  state.cancelReason = 'Rain'
  failLists()
  const cancelling = panel.cancelBooking(ada?.id ?? '')
  // The user moves on to Ben's booking while Ada's is still being cancelled. When the first
  // cancellation ends, it must not close the new question or empty the reason typed there.
  state.cancelTargetId = ben?.id ?? ''
  await cancelling
  expect(state.bookings.map(({ status }) => status)).toEqual(['cancelled', 'confirmed'])
  expect([state.cancelTargetId, state.cancelReason]).toEqual([ben?.id, 'Rain'])

  failLists()
  await panel.confirmDeleteType(link('Talk').id)
  // The link goes without a new list, and `Call` stays although loading has failed.
  expect(state.eventTypes.map(({ name }) => name)).toEqual(['Call'])
})
