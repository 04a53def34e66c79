// Sends a notification to the user's devices when an event's reminder is due.

import { notificationState } from '../mail/notification-state.ts'
import { sessions } from '../sessions.ts'
import type { UserStore } from '../store/user-store.ts'
import { openCalendar } from './calendar-route.ts'
import { calendarNotifications } from './notification-settings.ts'

const CHECK_EVERY_MS = 10_000
const MINUTE_MS = 60_000
const LONGEST_MS = 1440 * MINUTE_MS

/** Starts the reminders, which most tests do without. Does nothing for a user without sample data. */
export const startReminders = (
  store: UserStore,
  { checkEveryMs = CHECK_EVERY_MS, now = Date.now } = {},
): void => {
  if (!store.sample) return
  let seenUntil = now()
  /** The meetings that were ahead at the last check, each with its time. */
  let known: ReadonlySet<string> | undefined
  let isLooking = false
  const check = async () => {
    if (isLooking) return
    isLooking = true
    const untilMs = now()
    try {
      const coming = await listComing(store, seenUntil, untilMs)
      for (const reminder of coming ?? []) {
        const { dueMs, startMs } = reminder
        // The meeting was added or moved closer after its reminder would have been due.
        const isLate = dueMs <= seenUntil && startMs > untilMs && known?.has(meetingKey(reminder)) === false
        if (isLate || (dueMs > seenUntil && dueMs <= untilMs)) remind(store, reminder)
      }
      known = coming && new Set(coming.map(meetingKey))
    } catch (error) {
      console.error('[Local backend] The reminders have failed', error)
    }
    seenUntil = untilMs
    isLooking = false
  }
  const timer = setInterval(() => void check(), checkEveryMs).unref()
  store.onClose(() => clearInterval(timer))
}

type Reminder = Readonly<{
  id: string
  platform: string
  title: string
  startMs: number
  dueMs: number
}>

/**
 * Identifies a meeting by its start, not by its reminder: a new reminder time must not bring the reminders of
 * the whole day at once.
 */
const meetingKey = ({ id, startMs }: Reminder): string => `${id} ${startMs}`

/** Lists the reminders of coming events. Undefined while no device would get them. */
const listComing = async (
  store: UserStore,
  afterMs: number,
  untilMs: number,
): Promise<readonly Reminder[] | undefined> => {
  const { enabled, default_reminder_minutes: usualMinutes } = store.of(calendarNotifications).get()
  // Opening the calendar generates the sample mail, which is left until it is needed.
  if (!enabled || !store.of(sessions).isAnyOpen()) return undefined
  const calendar = await openCalendar(store)
  return calendar.listReminders(afterMs, untilMs + LONGEST_MS).map(({ reminder, ...event }) => {
    const minutes = reminder.mode === 'custom' ? reminder.minutesBefore : usualMinutes
    return { ...event, dueMs: minutes === null ? Infinity : event.startMs - minutes * MINUTE_MS }
  })
}

const remind = (store: UserStore, { id, platform, title, startMs, dueMs }: Reminder): void => {
  store.of(notificationState).remind({
    delivery_id: `reminder-${id}-${dueMs}`,
    event_id: id,
    calendar_provider: platform,
    title,
    // Not "in 10 minutes": a computer that has slept since shows it hours later.
    body: new Date(startMs).toLocaleString('en', { weekday: 'long', hour: 'numeric', minute: '2-digit' }),
    deep_link: `vedovud://open_local_page?page=calendar_event&event_id=${encodeURIComponent(id)}`,
    occurred_at: new Date(startMs).toISOString(),
  })
}
