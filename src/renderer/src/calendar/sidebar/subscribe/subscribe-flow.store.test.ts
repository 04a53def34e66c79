/*
 * Runs the subscribe flow on top of a calendar with a sample backend and checks three things: the
 * form, the calls that reach the backend, and the usage events. Every test starts from openFlow,
 * whose callbacks write into one list, so the order of results and closings can be compared. Tests
 * about overlapping requests hold back an answer, act in the meantime, then release it and wait
 * for the pending promise. Opening or closing the dialog replaces the form object, so the form has
 * to be read again through the flow after each step.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import { SAMPLE_CALENDAR_SERVERS, SAMPLE_FEED } from '#local-backend/sample/calendars/sources.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { CalendarSubscription, SourceConnectParams } from '#shared/types/calendar-accounts.ts'
import { openCalendar } from '#tests/support/store/open-calendar.ts'
import { useSubscribeFlow } from './subscribe-flow.ts'

const FEED_ADDRESS = `https://${SAMPLE_FEED.host}${SAMPLE_FEED.path}`
const [HOME, CLUB] = SAMPLE_CALENDAR_SERVERS

const openFlow = async () => {
  const { main, calendar } = await openCalendar()
  // The flow asks for this value on each use, so one flow can switch between connecting and
  // reconnecting.
  const reconnectSource = shallowRef<CalendarSubscription>()
  const told: unknown[] = []
  const flow = useSubscribeFlow({
    getReconnectSource: () => reconnectSource.value,
    onSubscribed: ({ sourceId }) => told.push(sourceId),
    onClose: () => told.push('close'),
  })
  // Writes into the form that is current at the time of the call, so fields typed before open()
  // are lost.
  const type = (fields: Partial<typeof flow.form.value>) => Object.assign(flow.form.value, fields)
  return {
    main: main.calendar,
    calendar,
    flow,
    told,
    type,
    discover(address: string): Promise<void> {
      type({ address })
      return flow.onDiscover()
    },
    reopen(source?: CalendarSubscription): void {
      // Must be set before open(), which reads the source to fill in the user name and to decide
      // whether providers are loaded.
      reconnectSource.value = source
      flow.open()
    },
    usage: () =>
      main
        .usageEvents()
        .map(([name, properties]) => [String(name).replace('calendar_subscribe_', ''), properties]),
  }
}

test('a feed is subscribed with the address that was looked up, even if the field has changed since', async () => {
  const { main, flow, told, type, discover, usage } = await openFlow()
  flow.open()
  // Spaces are trimmed to an empty address, and the look-up ends before anything is sent.
  await discover('  ')
  expect(main.callsOf('discoverSource')).toEqual([])
  await discover(` ${FEED_ADDRESS} `)
  expect(flow.target.value).toMatchObject({ kind: 'ics', host: SAMPLE_FEED.host, needsCredentials: false })
  // None of this may reach the server: the url comes from the submitted address, a blank name
  // becomes null, and a feed is sent without a login.
  type({ address: 'https://elsewhere.example', displayName: '  ', username: 'x', password: 'y' })
  await flow.onConnect()
  const sent: SourceConnectParams = {
    kind: 'ics',
    url: FEED_ADDRESS,
    displayName: null,
    username: null,
    password: null,
    providerId: null,
  }
  expect(main.callsOf('connectSource')).toEqual([sent])
  expect(told).toEqual([SAMPLE_FEED.sourceId, 'close'])
  // After a success the flow closes itself, which swaps in an empty form and so drops the
  // password.
  expect(flow.form.value).toMatchObject({ address: '', password: '', discovered: null })
  const duration_ms = expect.any(Number)
  const common = { mode: 'connect', kind: 'ics' }
  expect(usage()).toEqual([
    ['discover_started', { input_shape: 'url' }],
    [
      'discover_succeeded',
      {
        input_shape: 'url',
        kind: 'ics',
        provider_id: 'none',
        derived_from: 'address',
        needs_credentials: false,
        duration_ms,
      },
    ],
    ['started', common],
    [
      'succeeded',
      {
        ...common,
        status: 'active',
        calendars_count: 1,
        writable_count: 0,
        provider_id: 'none',
        duration_ms,
      },
    ],
  ])
})

test('the server receives the typed login, and a wrong login keeps the typed text', async () => {
  const { main, flow, told, type, discover } = await openFlow()
  flow.open()
  await discover(`mira@${CLUB?.emailDomain}`)
  flow.goBack()
  // The first look-up filled in mira@ as the user name. It still equals the address submitted
  // then, so it counts as not typed by the user and the second look-up replaces it with mara@.
  await discover(`mara@${CLUB?.emailDomain}`)
  expect(flow.form.value.username).toBe(`mara@${CLUB?.emailDomain}`)
  // The user name is filled in, but the password is still empty.
  expect(flow.canConnect.value).toBe(false)
  // The user name and the display name are trimmed before sending. The password goes out exactly
  // as typed, because spaces can belong to it.
  type({ username: ` ${CLUB?.username} `, password: ' wrong ', displayName: ' Boats ' })
  await flow.onConnect()
  expect(flow.form.value).toMatchObject({
    errorKey: 'calendar.subscriptions.dialog.errorAuth',
    password: ' wrong ',
    busy: false,
  })
  type({ password: CLUB?.password ?? '' })
  // The first call sets busy before it waits for anything, so the second returns at once. Together
  // with the wrong attempt that makes two requests, not three.
  await Promise.all([flow.onConnect(), flow.onConnect()])
  const login = {
    kind: 'caldav',
    url: `https://${CLUB?.host}/`,
    username: CLUB?.username,
    displayName: 'Boats',
  }
  expect(main.callsOf('connectSource')).toEqual([
    expect.objectContaining({ ...login, password: ' wrong ' }),
    expect.objectContaining({ ...login, password: CLUB?.password }),
  ])
  expect(told).toEqual([CLUB?.sourceId, 'close'])
})

// Each row holds the address, the end of the text key and the telemetry reason. The last four
// failures have no text of their own, so the user sees the generic one while telemetry still tells
// them apart.
test.each([
  ['https://192.168.1.1/a.ics', 'errorPrivateNetwork', 'network_policy_blocked'],
  [`https://${SAMPLE_FEED.host}/`, 'errorNotCalendar', 'not_a_calendar'],
  [`https://${SAMPLE_FEED.host}/old.ics`, 'errorGeneric', 'not_found'],
  [`https://${SAMPLE_FEED.host}/archive.ics`, 'errorGeneric', 'feed_too_large'],
  [`https://${SAMPLE_FEED.host}/slow.ics`, 'errorGeneric', 'timeout'],
  ['nobody@nowhere.example', 'errorGeneric', 'unreachable'],
])('%s is refused: %s', async (address, text, reason) => {
  const { flow, discover, usage } = await openFlow()
  flow.open()
  await discover(address)
  expect(flow.form.value).toMatchObject({
    address,
    discovered: null,
    errorKey: `calendar.subscriptions.dialog.${text}`,
  })
  expect(usage().at(-1)).toMatchObject(['discover_failed', { reason }])
  // Opening again replaces the whole form, so neither the refused address nor its error is carried
  // over.
  flow.open()
  expect(flow.form.value).toMatchObject({ address: '', errorKey: '' })
})

test('where subscriptions are not available, the message does not suggest to try again', async () => {
  const { main, flow, discover } = await openFlow()
  // The words are compared in lower case, so the capital letter in this message does not prevent
  // the match.
  const refusal = { success: false, error: { message: 'Subscriptions are not available', status: 404 } }
  main.intercept('discoverSource', () => refusal)
  flow.open()
  await discover(FEED_ADDRESS)
  expect(flow.form.value.errorKey).toBe('calendar.subscriptions.dialog.errorUnavailable')
})

test('the address of a private feed is never logged, even if the server quotes it', async () => {
  const { main, flow, discover } = await openFlow()
  // Records the warnings and keeps them out of the test output. The spy is removed even if an
  // expectation fails.
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const address = 'https://feeds.example/private-3f9a/basic.ics'
  // This failure has a reason but no text of its own, so describeError takes the path that logs.
  // There the quoted address, a run without spaces that contains a slash, shrinks to a single "…".
  const refusal = { success: false, error: { message: `"${address}" could not be reached` } }
  main.intercept('discoverSource', () => refusal)
  flow.open()
  await discover(address)
  expect(warn.mock.calls.join()).toContain('… could not be reached')
  expect(warn.mock.calls.join()).not.toContain('private-3f9a')
})

test('a look-up from an earlier opening of the dialog does not change a later one', async () => {
  const { main, flow, discover, usage } = await openFlow()
  flow.open()
  const held = main.holdNext('discoverSource')
  const early = discover(`https://${HOME?.host}`)
  await held.answered
  flow.close()
  flow.open()
  // The second look-up needs a hold of its own, so that it is still pending when the first answer
  // arrives.
  const heldAgain = main.holdNext('discoverSource')
  const late = discover(FEED_ADDRESS)
  await heldAgain.answered
  held.release()
  await early
  // The early answer went into the form it was asked from, which is no longer shown. The current
  // form is still busy with its own look-up.
  expect(flow.form.value).toMatchObject({ discovered: null, username: '', busy: true })
  // The outdated answer is still counted in telemetry, with its own kind.
  expect(usage().at(-1)).toMatchObject(['discover_succeeded', { kind: 'caldav' }])
  heldAgain.release()
  await late
  expect(flow.target.value.host).toBe(SAMPLE_FEED.host)
})

test('a late success does not close a dialog that was opened again', async () => {
  const { main, flow, told, type, discover } = await openFlow()
  flow.open()
  await discover(FEED_ADDRESS)
  const held = main.holdNext('connectSource')
  const late = flow.onConnect()
  await held.answered
  flow.close()
  flow.open()
  type({ address: 'https://other.example' })
  held.release()
  await late
  // The 'close' comes from the user closing the dialog. The late success adds the source but no
  // second 'close', since the form is no longer the one that was sent.
  expect(told).toEqual(['close', SAMPLE_FEED.sourceId])
  expect(flow.form.value.address).toBe('https://other.example')
})

test("a late failure is reported in a notice with the calendar's name, not in the reopened dialog", async () => {
  const { main, flow, type, discover } = await openFlow()
  flow.open()
  await discover(`mara@${CLUB?.emailDomain}`)
  // Read before the dialog is reopened, because the target is derived from the current form and
  // would be empty afterwards.
  const name = flow.target.value.displayName || flow.target.value.host
  type({ password: 'wrong' })
  const held = main.holdNext('connectSource')
  const late = flow.onConnect()
  await held.answered
  flow.close()
  flow.open()
  held.release()
  await late
  expect(flow.form.value.errorKey).toBe('')
  expect(useAppToast().toasts.value).toMatchObject([{ tone: 'error', subtext: isolate(name) }])
})

test('choosing a provider looks it up at once, unless another look-up is running', async () => {
  const { main, flow, discover } = await openFlow()
  flow.open()
  // open() starts loading the providers without waiting for them.
  await expect.poll(() => flow.providers.value).toHaveLength(SAMPLE_CALENDAR_SERVERS.length)
  const [home, club] = flow.providers.value
  if (!(home && club)) throw new Error('The backend knows no providers')
  const held = main.holdNext('discoverSource')
  const running = discover('typed.example')
  await held.answered
  // The address is written before onDiscover sees that the form is busy and returns. The field
  // therefore changes, but this provider is not looked up.
  await flow.pickProvider(home)
  expect(flow.form.value.address).toBe(`https://${home.host}`)
  held.release()
  await running
  await flow.pickProvider(club)
  expect(main.callsOf('discoverSource')).toEqual(['typed.example', `https://${club.host}`])
  // Going back clears the result and the error, but keeps the address for correction.
  flow.goBack()
  expect(flow.form.value).toMatchObject({ discovered: null, address: `https://${club.host}` })
  flow.open()
  // A list that is already filled is not requested again on the second opening.
  expect(main.callsOf('listSourceProviders')).toHaveLength(1)
})

test('reconnecting sends only what is new: a password, a user name, or the address of a feed', async () => {
  const { main, calendar, flow, told, type, reopen } = await openFlow()
  // Connects through the store and not through the flow, so these two subscriptions leave no trace
  // in told.
  const connect = (source: Pick<SourceConnectParams, 'kind' | 'url'>) =>
    calendar.connectCalendarSource({
      displayName: null,
      username: CLUB?.username ?? '',
      password: CLUB?.password ?? '',
      providerId: null,
      ...source,
    })
  const club = await connect({ kind: 'caldav', url: `https://${CLUB?.host}` })
  const feed = await connect({ kind: 'ics', url: FEED_ADDRESS })
  const sent: unknown[] = []
  // Notes the credentials and then lets the backend answer as usual, so a wrong login really
  // fails.
  main.intercept('replaceSourceCredentials', (answer, _sourceId, credentials) => {
    sent.push(credentials)
    return answer()
  })

  reopen(club)
  expect(flow.form.value.username).toBe(CLUB?.username)
  // Nothing is sent, since a server needs a new password even when the user name is already filled
  // in.
  await flow.onConnect()
  type({ username: 'somebody', password: 'new' })
  await flow.onConnect()
  expect(flow.form.value.errorKey).toBe('calendar.subscriptions.dialog.errorAuth')
  // Without the leading space this is the stored user name, so only the password is sent.
  type({ username: ` ${CLUB?.username}`, password: CLUB?.password ?? '' })
  await flow.onConnect()
  reopen(feed)
  // A blank address stops the reconnection of a feed, as an empty password does for a server.
  type({ address: ' ' })
  await flow.onConnect()
  type({ address: ` ${FEED_ADDRESS} ` })
  await flow.onConnect()
  // Five attempts lead to three requests, because the two with a missing password or address end
  // before sending.
  expect(sent).toEqual([
    { password: 'new', username: 'somebody' },
    { password: CLUB?.password },
    { url: FEED_ADDRESS },
  ])
  expect(told).toEqual([club.sourceId, 'close', feed.sourceId, 'close'])
})
