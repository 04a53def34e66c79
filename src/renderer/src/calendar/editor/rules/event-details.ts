// Loads further details in the background while the user can already edit the card. An answer is applied only to
// fields that the user has not changed meanwhile, and a failure leaves the card as it is.

import { promiseTimeout, whenever } from '@vueuse/core'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain, callMainPlain } from '#renderer/core/bridge.ts'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { resolveEmailAccount } from '#renderer/mail/resolve-email-account.ts'
import type { QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { isCalendarWriteSource, isOAuthCalendarSource } from '#shared/calendar/constants.ts'
import { normalizeRule } from '#shared/calendar/recurrence.ts'
import { canonicalPlatform, isImapAccountId } from '#shared/mail/account-ids.ts'
import { isSameMailbox } from '#shared/mail/addresses.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarEvent, GetEventParams } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { resolveDeleteMode } from '../../event/event-permissions.ts'
import { calendarHostApi } from '../../host-api.ts'
import { reminderToChoice } from '../../reminder-choice.ts'
import { showsReminder } from '../confirm/reminder-save.ts'
import { isEditForm } from '../confirm-request.ts'
import { normalizeAttendeeEmail, splitGuests } from '../guests.ts'
import { hasSameDescription } from '../host/event-fingerprints.ts'
import { toShownDays } from '../recurrence/series-days.ts'
import { hasProviderMeeting } from '../seeds.ts'
import { actionOf, type Card, isCreate, platformOf } from './card-mode.ts'
import { refreshCreationTargets } from './create-targets.ts'
import { useSavedPermissions } from './guest-rules.ts'
import { completeTexts, completeTimes, editorTextOf } from './seeding.ts'

const SECOND_TRY_MS = 1000

const log = getLogger('QorcalCard')

/** Must be called in the setup of a component. */
export const loadCardDetails = async (card: Card): Promise<void> => {
  const { state, calendar } = card
  const platform = platformOf(card)
  if (isEditForm(state) && state.action?.reminder)
    state.reminder.choice = reminderToChoice(state.action.reminder)
  void readViriroroGate(card)
  void readAgentScopeDetail(card)
  if (isCreate(card)) void refreshCreationTargets(card)
  else if (platform === 'caldav') void calendar.refreshCalendarSources()
  void calendar.refreshCalendarAccounts()
  if (!isCreate(card) && isOAuthCalendarSource(platform) && calendar.providerCalendars.length === 0)
    void calendar.refreshProviderCalendars()
  // The calendar that is chosen at first may not support reminders.
  whenever(
    () => showsReminder(card),
    () => void readReminderDefault(card),
    { immediate: true, once: true },
  )
  const accountLookup = resolveAccount(card)
  void readNamedEvent(card, accountLookup)
  whenServersAnswerAgain(() => {
    if (!state.namedEvent) void readNamedEvent(card, accountLookup)
    if (needsAgentScopeDetail(card) && !state.agentScopeDetail) {
      state.errorText = ''
      void readAgentScopeDetail(card)
    }
    if (state.reminder.hasFailed) void readReminderDefault(card)
    if (isCreate(card) && state.calendarRoster === 'failed') void refreshCreationTargets(card)
    if (state.hasDescriptionFailed) {
      void readDetails(card, accountLookup)
      void readRecurrence(card, accountLookup)
    }
  })
  if (!state.action?.skipDetailEnrichment) {
    void readDetails(card, accountLookup)
    // The backend may report only later that it supports recurrence rules.
    whenever(card.hasNewerFeatures, () => void readRecurrence(card, accountLookup), {
      immediate: true,
      once: true,
    })
  }
  await accountLookup
  // Only Google names the main calendar by its mailbox's address, but the assistant may do so for any calendar.
  if (isCreate(card) && isSameMailbox(state.targetCalendarId, state.account?.email))
    state.targetCalendarId = ''
  state.isAccountLookupDone = true
  useSavedPermissions(card)
}

/** Loads the formatted description early, because it is not applied once the user has started to type. */
const readDetails = async (card: Card, accountLookup: Promise<void>): Promise<void> => {
  if (!card.state.action?.accountEmail) await accountLookup
  void readDescription(card)
  void readSeriesMeeting(card)
}

const readViriroroGate = async ({ state }: Card): Promise<void> => {
  const session = await callMainPlain(main => main.auth?.getSession())
  if (!session.success) log.warn(`[QorcalCard] session unreadable reason:${session.error.message}`)
  state.isViriroroCallEnabled = session.success && session.data?.gkLiveRoom === true
}

const resolveAccount = async (card: Card): Promise<void> => {
  const { state } = card
  const { action } = state
  const isForOwnServer = ['caldav', 'ics'].includes(action?.provider?.toLowerCase() ?? '')
  if (!action || (isForOwnServer && !isCreate(card))) return
  const answer = await calendarHostApi.mail.listAccounts({ includeFolders: false })
  if (!answer.success || answer.data.length === 0) return
  const withCalendar = answer.data.filter(({ hasCalendarScope }) => hasCalendarScope)
  state.accounts =
    withCalendar.length > 0 ? withCalendar : answer.data.filter(({ id }) => !isImapAccountId(id))
  // The proposed calendar may be gone, but only the user can choose another one.
  if (isForOwnServer) return
  // The user may already have chosen an account.
  state.account ??= (await findAccount(state.accounts, action)) ?? fallbackAccount(card)
}

const findAccount = async (
  accounts: readonly Account[],
  { action, account, accountEmail, provider }: QorcalAction,
): Promise<Account | null> => {
  const name = account?.toLowerCase()
  if (!name) return null
  // An event created from a message can be in the calendar of another mailbox than the message.
  const holder = accounts.find(
    ({ email, platform }) =>
      isSameMailbox(email, accountEmail) && canonicalPlatform(platform) === canonicalPlatform(provider),
  )
  const named = holder ?? accounts.find(({ id }) => id.toLowerCase() === name)
  if (named) return named
  const reference = { accounts, surface: 'qorcal-card', email: name, platform: provider }
  const resolution = await resolveEmailAccount(reference)
  if (resolution.status === 'resolved') return resolution.account
  // Two providers can have a calendar for the same address. A new event uses the first of them.
  const isNew = action === 'create' && resolution.status === 'ambiguous'
  return (isNew && resolution.candidates[0]) || null
}

const fallbackAccount = (card: Card): Account | null =>
  isCreate(card) ? (card.state.accounts[0] ?? null) : null

type EventRequest = Omit<GetEventParams, 'platform' | 'accountEmail'>
type EventAnswer = IpcResult<CalendarEvent | null>

const askForEvent = async (card: Card, request: EventRequest): Promise<EventAnswer> => {
  const accountEmail = actionOf(card)?.accountEmail ?? card.state.account?.email
  const event = omitUndefined({ ...request, platform: platformOf(card), accountEmail })
  const answer = await callMain(main => main.calendar?.getEvent(event))
  if (!answer.success) log.debug(`[QorcalCard] event unreadable reason:${answer.error.message}`)
  return answer
}

const eventIn = (answer: EventAnswer): CalendarEvent | null => (answer.success ? answer.data : null)

/** Returns null if the event does not exist or could not be read. */
export const readEvent = async (card: Card, request: EventRequest): Promise<CalendarEvent | null> =>
  eventIn(await askForEvent(card, request))

/**
 * Reads an event without which the card cannot work. It tries twice, because the card then says that the event may
 * have been deleted.
 */
const askForNeededEvent: typeof askForEvent = async (card, request) => {
  const answer = await askForEvent(card, request)
  if (eventIn(answer)) return answer
  await promiseTimeout(SECOND_TRY_MS)
  return askForEvent(card, request)
}

/** The message for a missing event. Without a network, it does not claim that the event was deleted. */
const explainMissingEvent = (answer: EventAnswer | null): string => {
  const text = i18n.global.t('agent.qorcal.confirmError.eventUnavailable')
  return answer?.success === false ? localizedFailure(answer.error, text, '[QorcalCard]', 'event') : text
}

/** Loads the formatted description, which lists of events do not contain. */
const readDescription = async (card: Card): Promise<void> => {
  const { state } = card
  const { action, baseline } = state
  if (!isEditForm(state) || !action?.eventId || !isCalendarWriteSource(platformOf(card))) return
  state.isDescriptionLoading = true
  const detail = await readEvent(card, {
    eventId: action.eventId,
    refreshProvider: true,
    ...(action.calendarId && { calendarId: action.calendarId }),
  })
  state.isDescriptionLoading = false
  state.hasDescriptionFailed = detail === null
  if (!detail || !hasSameDescription(detail, action)) return
  if (state.edited.description !== baseline.description) return
  state.etag ??= detail.etag ?? null
  const description = editorTextOf(detail, action)
  state.baseline = { ...state.baseline, description }
  state.edited.description = description
}

const readRecurrence = async (card: Card, accountLookup: Promise<void>): Promise<void> => {
  const { state } = card
  const { action } = state
  const isWanted =
    card.hasNewerFeatures() &&
    isEditForm(state) &&
    action?.forwardRoute !== 'edit-add-guests' &&
    action?.recurring === true &&
    !action.recurrenceRule
  if (!isWanted || !action?.eventId) return
  if (!action.accountEmail) await accountLookup
  const detail = await readEvent(card, { eventId: action.eventId })
  if (!detail?.recurrenceRule || state.edited.recurrence !== undefined) return
  const recurrence = toShownDays(normalizeRule(detail.recurrenceRule), action)
  state.baseline = { ...state.baseline, recurrence }
  state.edited.recurrence = recurrence
}

type SeriesReading = Readonly<{ refreshProvider?: true }>

export const readSeriesMeeting = async (card: Card, reading: SeriesReading = {}): Promise<void> => {
  const { state } = card
  const { action } = state
  if (!isEditForm(state) || !action?.recurring || !action.recurringEventId) return
  if (!isOAuthCalendarSource(platformOf(card))) return
  state.isSeriesMeetingLoading = true
  const series = await readEvent(card, {
    ...reading,
    eventId: action.recurringEventId,
    ...(action.calendarId && { calendarId: action.calendarId }),
  })
  state.isSeriesMeetingLoading = false
  if (series) state.seriesMeeting = hasProviderMeeting(series)
}

const readReminderDefault = async (card: Card): Promise<void> => {
  const { reminder } = card.state
  reminder.isLoading = true
  const settings = await callMain(main => main.calendar?.getNotificationSettings())
  reminder.isLoading = false
  reminder.hasFailed = !settings.success
  if (!settings.success) return
  reminder.serverDefault = settings.data.defaultReminderMinutes
  if (isCreate(card) && !reminder.isTouched) reminder.choice = reminder.serverDefault
}

/**
 * Whether the event named by a file still has to be read. The file can use another title and omit one of the times, so
 * no change may be sent before.
 */
export const lacksNamedEvent = ({ state }: Card): boolean => {
  const { action, eventId, confirmedAt } = state.action ?? {}
  const isChange = action === 'modify' || action === 'forward' || action === 'delete'
  return isChange && !state.isForm && Boolean(eventId) && !confirmedAt && !state.namedEvent
}

/**
 * Reads the event that a file names, so that the card can show which event it concerns and, after confirming, when
 * that is.
 */
const readNamedEvent = async (card: Card, accountLookup: Promise<void>): Promise<void> => {
  const { state } = card
  const { eventId, calendarId, confirmedAt, startTime } = state.action ?? {}
  if (state.isForm || isCreate(card) || !eventId || (confirmedAt && startTime)) return
  if (lacksNamedEvent(card)) state.errorText = ''
  state.isNamedEventLoading = true
  await accountLookup
  const ask = lacksNamedEvent(card) ? askForNeededEvent : askForEvent
  const answer = await ask(card, { eventId, refreshProvider: true, ...(calendarId && { calendarId }) })
  const event = eventIn(answer)
  if (event) {
    state.namedEvent = event
    completeTimes(card, event)
    completeTexts(card, event)
    completeDeletion(card, event)
    adoptNewestVersion(card, event)
  } else if (lacksNamedEvent(card)) {
    state.errorText = explainMissingEvent(answer)
  }
  state.isNamedEventLoading = false
}

/**
 * A file does not know who organises the event. The guests of the user's own meeting must be told that it is
 * cancelled.
 */
const completeDeletion = ({ state }: Card, event: CalendarEvent): void => {
  const { action } = state
  const { mode, canNotifyAttendees } = resolveDeleteMode(event)
  if (action?.action === 'delete' && mode === 'cancel-for-all')
    state.action = { ...action, deleteMode: mode, canNotifyAttendees }
}

/**
 * Applies a proposal to the newest version of the event. A proposal can wait for days, and each guest's answer creates
 * a new version. Guests who were invited since are added to the proposal's list, so that saving does not remove them.
 */
const adoptNewestVersion = ({ state }: Card, event: CalendarEvent): void => {
  const { action, edited, baseline, etag } = state
  if (!event.etag || event.etag === etag) return
  state.etag = event.etag
  // Without an `etag`, it is unknown who was invited when the proposal was made.
  if (!etag || action?.action !== 'modify' || action.attendees.length === 0) return
  const listed = [edited, baseline].flatMap(({ attendees }) => splitGuests(attendees))
  const known = new Set([...listed, event.organizerEmail ?? ''].map(normalizeAttendeeEmail))
  const others = (event.attendees ?? []).filter(guest => !known.has(normalizeAttendeeEmail(guest)))
  // The proposal may have omitted them in order to remove them, so the user is told that they are still on the list.
  if (others.length > 0) state.errorText = i18n.global.t('agent.qorcal.newerVersion')
  const addresses = others.map(({ email }) => email)
  const optional = new Set(others.filter(guest => guest.optional).map(normalizeAttendeeEmail))
  const join = (attendees: string): string => [...splitGuests(attendees), ...addresses].join(', ')
  edited.attendees = join(edited.attendees)
  state.optionalAttendees = state.optionalAttendees.union(optional)
  state.baseline = {
    ...baseline,
    attendees: join(baseline.attendees),
    optionalAttendees: baseline.optionalAttendees.union(optional),
  }
}

/** Only the calendar knows which occurrences of a subscribed series can be changed. */
export const needsAgentScopeDetail = (card: Card): boolean =>
  !card.state.isForm && !isCreate(card) && platformOf(card) === 'caldav'

const readAgentScopeDetail = async (card: Card): Promise<void> => {
  const { state } = card
  const { eventId, calendarId } = state.action ?? {}
  if (!needsAgentScopeDetail(card)) return
  state.isAgentScopeDetailLoading = true
  const request = { refreshProvider: true, ...(calendarId && { calendarId }) }
  const answer = eventId ? await askForNeededEvent(card, { eventId, ...request }) : null
  const detail = answer && eventIn(answer)
  state.isAgentScopeDetailLoading = false
  const isMatch =
    detail?.source === 'caldav' &&
    detail.id === eventId &&
    Boolean(detail.calendarId) &&
    (!calendarId || detail.calendarId === calendarId)
  if (isMatch) state.agentScopeDetail = detail
  else state.errorText = explainMissingEvent(answer)
}
