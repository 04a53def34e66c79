// What falls due while the backend runs reaches the user's devices as a notification.

import { notificationState } from '../mail/notification-state.ts'
import { sessions } from '../sessions.ts'
import type { UserStore } from '../store/user-store.ts'
import { openCalendar } from './calendar-route.ts'
import { calendarNotifications } from './notification-settings.ts'

const LOOK_EVERY_MS = 10_000
const MINUTE_MS = 60_000
const LONGEST_MS = 1440 * MINUTE_MS

/** Until then no event reminds anybody, which is what most tests want. A user without sample data stays so. */
export const startReminders = (
  store: UserStore,
  { lookEveryMs = LOOK_EVERY_MS, now = Date.now } = {},
): void => {
  if (!store.sample) return
  let seenUntil = now()
  /** The meetings that were to come at the last look, each with its time. */
  let known: ReadonlySet<string> | undefined
  let isLooking = false
  const look = async () => {
    if (isLooking) return
    isLooking = true
    const untilMs = now()
    try {
      const coming = await listComing(store, seenUntil, untilMs)
      for (const reminder of coming ?? []) {
        const { dueMs, startMs } = reminder
        // Its meeting was entered, or moved nearer, when it should have come already.
        const isLate = dueMs <= seenUntil && startMs > untilMs && known?.has(meetingKey(reminder)) === false
        if (isLate || (dueMs > seenUntil && dueMs <= untilMs)) remind(store, reminder, untilMs)
      }
      known = coming && new Set(coming.map(meetingKey))
    } catch (error) {
      console.error('The reminders have failed', error)
    }
    seenUntil = untilMs
    isLooking = false
  }
  const timer = setInterval(() => void look(), lookEveryMs).unref()
  store.onClose(() => clearInterval(timer))
}

type Reminder = Readonly<{
  id: string
  platform: string
  title: string
  startMs: number
  dueMs: number
}>

/** Not the reminder's own time: who chooses another one is not reminded of the whole day at once. */
const meetingKey = ({ id, startMs }: Reminder): string => `${id} ${startMs}`

/** Nothing while nobody would hear of them. */
const listComing = async (
  store: UserStore,
  afterMs: number,
  untilMs: number,
): Promise<readonly Reminder[] | undefined> => {
  const { enabled, default_reminder_minutes: usualMinutes } = store.of(calendarNotifications).get()
  // The sample mail is only made when somebody asks.
  if (!enabled || !store.of(sessions).isAnyOpen()) return undefined
  const calendar = await openCalendar(store)
  return calendar.listReminders(afterMs, untilMs + LONGEST_MS).map(({ reminder, ...event }) => {
    const minutes = reminder.mode === 'custom' ? reminder.minutesBefore : usualMinutes
    return { ...event, dueMs: minutes === null ? Infinity : event.startMs - minutes * MINUTE_MS }
  })
}

const remind = (store: UserStore, { id, platform, title, startMs, dueMs }: Reminder, nowMs: number): void => {
  const minutes = Math.ceil((startMs - nowMs) / MINUTE_MS)
  const isPast = minutes < 0
  store.of(notificationState).remind({
    delivery_id: `reminder-${id}-${dueMs}`,
    event_id: id,
    calendar_provider: platform,
    title,
    body: minutes > 0 ? `Begins in ${spanInWords(minutes)}` : isPast ? 'Has begun' : 'Begins now',
    deep_link: `vedovud://open_local_page?page=calendar_event&event_id=${encodeURIComponent(id)}`,
    occurred_at: new Date(startMs).toISOString(),
  })
}

const spanInWords = (minutes: number): string => {
  const [unit, count] = minutes < 60 ? ['minute', minutes] : ['hour', Math.round(minutes / 30) / 2]
  return count.toLocaleString('en', { style: 'unit', unit, unitDisplay: 'long' })
}
