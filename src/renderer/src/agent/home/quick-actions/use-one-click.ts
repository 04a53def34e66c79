// Creates a proposed event of a to-do with a single click.

import { computed, shallowReactive } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import {
  type CalendarDraft,
  suggestedDraftId,
  useQorcalAgentPort,
} from '#renderer/core/ports/calendar-agent-port.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import { isOAuthCalendarSource } from '#shared/calendar/constants.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { bareAddressOf, sameEmail } from '#shared/mail/addresses.ts'
import { cutText } from '#shared/text/cut.ts'
import type { TodoMeta, TodoScheduleData } from '#shared/types/agent-todo.ts'
import type { CalendarAccount } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { buildOneClickCreateFromStructured, buildStructuredScheduleQorcal } from './calendar-files.ts'
import { useQuickActionNotices } from './quick-action-notices.ts'

/**
 * Limits the error text that goes into the log and the tracking.
 */
const REASON_LENGTH = 80

/**
 * The phase goes from 'offered' to 'submitting' and, on an error, to 'failed', from where `create`
 * can run again. A success leaves it at 'submitting', so a caller must rely on `onCreated`
 * instead.
 */
const createState = () => ({
  phase: 'offered' as 'offered' | 'submitting' | 'failed',
  accounts: [] as readonly CalendarAccount[],
  accountId: '',
  addOnlineMeeting: false,
})

export type OneClick = ReturnType<typeof useOneClick>

type Proposed = Readonly<{
  schedule: TodoScheduleData
  /** The data of the to-do. */
  source: TodoMeta
  /**
   * Key under which the agent port keeps the draft id of an attempt that has not succeeded.
   */
  suggestion: CalendarDraft
}>

/**
 * Holds the state of one offer. The accounts load in the background, and until then, or if that
 * fails, the event goes to the account of the to-do.
 */
export const useOneClick = ({ schedule, source, suggestion }: Proposed, onCreated: () => void) => {
  const { t } = i18n.global
  const { track } = useTracking()
  const notices = useQuickActionNotices()
  const agent = useQorcalAgentPort()
  const state = shallowReactive(createState())
  /** Set by the first attempt and kept by all others, so that only one event is created. */
  let draftId = agent.unfinishedCreate(suggestion)
  let failureToastId = ''

  const hasPicker = computed(() => state.accounts.length > 1)
  // The picked account counts only if there are at least two; otherwise the to-do decides. A
  // provider other than 'outlook' is sent as 'google', so there is no third value.
  const target = computed(() => {
    const chosen = hasPicker.value ? state.accounts.find(({ id }) => id === state.accountId) : undefined
    const provider = canonicalPlatform(chosen ? chosen.platform : source.platform)
    return {
      account: chosen?.email ?? source.accountEmail ?? '',
      platform: provider === 'outlook' ? 'outlook' : 'google',
    } as const
  })

  const loadAccounts = async (): Promise<void> => {
    const answer = await callMain(main => main.calendar?.listAccounts())
    if (!answer.success) return
    // The request supports only these accounts. For any other one, the event would end up in a wrong calendar.
    const accounts = answer.data.accounts.filter(({ platform }) => isOAuthCalendarSource(platform))
    const ofAddress = accounts.filter(({ email }) => sameEmail(email, source.accountEmail))
    const provider = canonicalPlatform(source.platform)
    const first =
      // Accounts of two providers can have the same address.
      ofAddress.find(({ platform }) => canonicalPlatform(platform) === provider) ??
      ofAddress[0] ??
      accounts.find(({ id }) => id === answer.data.defaultAccountId) ??
      accounts[0]
    // With no supported account, the id stays empty and no picker appears.
    Object.assign(state, { accounts, accountId: first?.id ?? '' })
  }
  void loadAccounts()

  const fail = (reason: string): void => {
    getLogger('QuickAction').warn(`[QuickAction] Create failed reason:${reason}`)
    state.phase = 'failed'
    // Removes the message of the previous attempt, so that repeated failures do not pile up.
    dismissToast(failureToastId)
    const logKey = 'agent.home.qa.oneClickFailed'
    failureToastId = notices.showToast({ tone: 'error', text: t(logKey), logKey })
  }

  const succeed = (): void => {
    dismissToast(failureToastId)
    const logKey = 'agent.home.qa.oneClickSuccess'
    notices.showToast({ tone: 'success', text: t(logKey), logKey })
    onCreated()
  }

  /** If the calendar has not been opened yet, it first has to load which of its calendars are hidden. */
  const showCalendarOf = async (event: CalendarEvent, isSameUser: () => boolean): Promise<void> => {
    const { useCalendar } = await import('#renderer/calendar/store/use-calendar.ts')
    // The user may have changed during the import, and the event must not get into the calendar of
    // another one.
    if (!isSameUser()) return
    const calendar = useCalendar()
    calendar.mergeMutationEvent(event)
    if (calendar.providerCalendars.length === 0) await calendar.refreshProviderCalendars()
    if (isSameUser()) calendar.showCalendarOf(event)
  }

  const create = async (): Promise<void> => {
    // The choices are read before the first wait, so a change in the dialog during the request
    // does not affect it. The fence is also set up here, because it has to compare with the user
    // who clicked.
    const { addOnlineMeeting } = state
    const { account, platform } = target.value
    const isSameUser = notices.fence()
    const startedMs = performance.now()
    state.phase = 'submitting'
    const reported = { platform, online_meeting: addOnlineMeeting }
    track('mail_action_calendar_oneclick_confirm_started', { ...reported, all_day: schedule.allDay })
    const fallbackTitle = t('agent.home.qa.oneClickUntitled')
    const event = { schedule, fallbackTitle, addOnlineMeeting }
    // The same text as the card would get, so that both use the same id.
    const content = buildStructuredScheduleQorcal({ ...event, account: source.accountEmail ?? '' })
    // A retry keeps the first id, even if another account has been chosen since. The content names
    // the account of the to-do, while the chosen address goes in separately.
    const id = draftId ?? suggestedDraftId(content, bareAddressOf(account))
    draftId = id
    // Stored before the request, so that an attempt whose answer fails or gets lost leaves its id
    // for the next `useOneClick` with the same proposal.
    agent.keepUnfinishedCreate(suggestion, id)
    const request = buildOneClickCreateFromStructured({ ...event, account, platform, draftId: id })
    const answer = await callMain(main => main.nativeAgent?.calendarConfirm(request))
    // Comes before the check of the user, since the event has been created no matter who is signed
    // in when the answer arrives.
    if (answer.success) agent.keepUnfinishedCreate(suggestion)
    if (!isSameUser()) return
    const duration_ms = Math.round(performance.now() - startedMs)
    if (answer.success) {
      track('mail_action_calendar_oneclick_confirm_succeeded', { ...reported, duration_ms })
      // Not awaited, so the success message does not wait for the calendar to load.
      if (answer.data.event) void showCalendarOf(answer.data.event, isSameUser)
      succeed()
      return
    }
    // `||` also replaces an empty message, so the reason has a text in either case.
    const reason = cutText(answer.error.message || 'unknown_error', REASON_LENGTH)
    track('mail_action_calendar_oneclick_confirm_failed', { platform, reason, duration_ms })
    fail(reason)
  }

  return {
    state,
    schedule,
    hasPicker,
    target,
    create,
    /** Called when the user continues in the card, which shows its own outcome. */
    withdrawFailure: () => dismissToast(failureToastId),
    toggleOnlineMeeting(): void {
      state.addOnlineMeeting = !state.addOnlineMeeting
      track('calendar_online_meeting_toggled', { on: state.addOnlineMeeting, surface: 'oneclick' })
    },
  }
}
