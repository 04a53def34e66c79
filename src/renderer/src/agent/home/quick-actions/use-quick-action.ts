// Decides what the dialog for calendar actions shows. A complete event is created with a single click, and everything else
// opens in the card for calendar actions.

import { shallowRef } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import type { QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import type { AgentTodo, TodoScheduleData } from '#shared/types/agent-todo.ts'
import { referencePlatform } from '../../prompt-context.ts'
import { todoMessageId } from '../feed/todo-facts.ts'
import { buildRsvpQorcal, buildScheduleQorcal, buildStructuredScheduleQorcal } from './calendar-files.ts'
import { type OneClick, useOneClick } from './use-one-click.ts'

export type QuickActionRequest = Readonly<{
  action: 'schedule' | 'rsvp' | 'event'
  /** For the actions "schedule" and "rsvp". */
  todo?: AgentTodo | undefined
  scheduleCalendar?: TodoScheduleData | undefined
  /** For the action "event". */
  event?: QorcalAction | undefined
}>

type QuickActionView =
  | Readonly<{ kind: 'preparing' }>
  | Readonly<{ kind: 'error'; text: string }>
  | Readonly<{ kind: 'oneClick'; oneClick: OneClick }>
  /** Opens the text of a file, or the event of the request if the text is empty. */
  | Readonly<{ kind: 'card'; content: string }>

/** Later changes of the request have no effect. */
export const useQuickAction = (
  { action, todo, scheduleCalendar: schedule, event }: QuickActionRequest,
  onCreated: () => void,
) => {
  const { t } = i18n.global
  const { track } = useTracking()
  const account = todo?.meta.accountEmail ?? ''
  const suggestion = { projectId: 'todo', path: todo?.id ?? '', content: JSON.stringify(schedule ?? null) }

  const errorView = (key: string): QuickActionView => ({ kind: 'error', text: t(`agent.home.qa.${key}`) })

  const scheduleCard = (about: AgentTodo, addOnlineMeeting = false): QuickActionView => {
    if (!schedule) return { kind: 'card', content: buildScheduleQorcal(about, account) }
    const headline = schedule.calendarReady ? '' : about.text.trim()
    const fallbackTitle = headline || t('agent.home.qa.oneClickUntitled')
    return {
      kind: 'card',
      content: buildStructuredScheduleQorcal({ schedule, account, fallbackTitle, addOnlineMeeting }),
    }
  }

  const scheduleView = (): QuickActionView => {
    if (!todo || !account) return errorView('noAccount')
    // If the to-do does not name the provider, the id of its message reveals it.
    const platform = referencePlatform(todo.meta.platform, todoMessageId(todo) ?? '')
    // For an account without a calendar, only the card knows which calendars can take the event.
    if (!schedule?.calendarReady || canonicalPlatform(platform) === 'imap') return scheduleCard(todo)
    const oneClick = useOneClick({ schedule, source: { ...todo.meta, platform }, suggestion }, onCreated)
    track('mail_action_calendar_oneclick_shown', {
      platform: oneClick.target.value.platform,
      all_day: schedule.allDay,
      has_timezone: Boolean(schedule.timezone),
      attendees_count: schedule.attendees.length,
    })
    return { kind: 'oneClick', oneClick }
  }

  const findInvitation = async (): Promise<QuickActionView> => {
    const messageId = todo && todoMessageId(todo)
    if (!account || !messageId) return errorView('noInvitation')
    const { threadId } = todo.meta
    const invitation = { accountEmail: account, messageId, ...(threadId && { threadId }) }
    const answer = await callMain(main => main.nativeAgent?.homeResolveCalendarEvent(invitation))
    if (!answer.success) return errorView('checkInvitationFailed')
    if (answer.data.found) return { kind: 'card', content: buildRsvpQorcal(answer.data, account) }
    return errorView(answer.data.reason === 'no_invitation' ? 'noCalendarInvitation' : 'eventNotFound')
  }

  const firstView = (): QuickActionView => {
    if (action === 'schedule') return scheduleView()
    if (action === 'event') return event ? { kind: 'card', content: '' } : errorView('genericError')
    return { kind: 'preparing' }
  }
  const view = shallowRef(firstView())
  if (action === 'rsvp')
    void findInvitation().then(found => {
      view.value = found
    })

  return {
    view,
    /** Identifies the proposal of a new event. */
    suggestion: action === 'schedule' ? suggestion : undefined,
    /** Opens the card with the event that a single click would create. */
    editDetails({ state, target, withdrawFailure }: OneClick): void {
      if (!todo) return
      withdrawFailure()
      const { addOnlineMeeting, phase } = state
      track('mail_action_calendar_oneclick_editor_fallback', {
        platform: target.value.platform,
        from_error: phase === 'failed',
        online_meeting: addOnlineMeeting,
      })
      view.value = scheduleCard(todo, addOnlineMeeting)
    },
  }
}
