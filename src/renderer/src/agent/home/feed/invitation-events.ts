// Finds the event of an e-mail invitation while its to-do is in the preview.

import { watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { FeedContext } from './context.ts'
import { eventOfInvitation, type FoundEvent, findEventCopy } from './known-event.ts'
import type { meetings } from './meetings.ts'
import type { navigation } from './navigation.ts'
import { isCalendarEventRow, parseIsoMs, todoMessageId } from './todo-facts.ts'
import type { todoPills } from './todo-pills.ts'

const DAY_MS = 86_400_000

export const invitationEvents = ({
  state,
  actions,
}: FeedContext<typeof navigation | typeof meetings | typeof todoPills>) => {
  // Calendar rows are left out even if they carry an `eventId`, because the preview takes their
  // event from the calendar instead.
  const isInvitation = (todo: AgentTodo): boolean =>
    !isCalendarEventRow(todo) &&
    (todo.meta.eventId !== undefined || actions.todoQuickPills(todo).some(({ kind }) => kind === 'rsvp'))

  const _resolveInviteEvent = async (todo: AgentTodo): Promise<void> => {
    // Tests with `has`, not `get`, because a stored null is also a final answer and must not lead
    // to another request.
    if (state.inviteEvents.has(todo.id)) return
    const event = actions.calendarEventForTodo(todo) ?? (await askForEvent(todo))
    // A failed request stores nothing, so the next preview or reconnection asks again. The map is
    // copied after the await, which keeps results that other to-dos have stored in the meantime.
    if (event !== undefined) state.inviteEvents = new Map(state.inviteEvents).set(todo.id, event)
  }

  const resolveShown = (): void => {
    const todo = actions.previewTodo.value
    if (todo && isInvitation(todo)) void _resolveInviteEvent(todo)
  }
  watch(actions.previewTodo, resolveShown)
  whenServersAnswerAgain(resolveShown)
  return {}
}

/** Returns null when there is no event, and undefined when the request has failed. */
const askForEvent = async (todo: AgentTodo): Promise<CalendarEvent | null | undefined> => {
  const { accountEmail, threadId } = todo.meta
  const messageId = todoMessageId(todo)
  // Without an account or a message there is nothing to ask about. Null makes this final, whereas
  // undefined would repeat the attempt.
  if (!accountEmail || !messageId) return null
  const answer = await callMain(main =>
    main.nativeAgent?.homeResolveCalendarEvent({ accountEmail, messageId, ...(threadId && { threadId }) }),
  )
  if (!answer.success) return undefined
  if (!answer.data.found || !answer.data.eventId) return null
  // A copy from the calendar cache wins over an event built from the answer, because
  // `eventOfInvitation` fills many fields with fixed defaults.
  return (await findCachedEvent(answer.data)) ?? eventOfInvitation(todo, answer.data)
}

const findCachedEvent = async ({
  eventId,
  account,
  startTime,
}: FoundEvent): Promise<CalendarEvent | null> => {
  const startMs = parseIsoMs(startTime)
  if (!startMs) return null
  // Searches one day either side of the start: 2026-03-11T12:00Z gives 2026-03-10T12:00Z to
  // 2026-03-12T12:00Z.
  const [start, end] = [startMs - DAY_MS, startMs + DAY_MS].map(ms => new Date(ms).toISOString()) as [
    string,
    string,
  ]
  const cached = await callMain(main =>
    main.calendar?.listEventsCached({ start, end, timezone: systemTimeZone() }),
  )
  // A failed cache read counts as no copy, so the caller still builds an event from the server's
  // answer.
  return cached.success ? findEventCopy(cached.data.events, eventId, account) : null
}
