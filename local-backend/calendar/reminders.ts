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
  let isLooking = false
  const look = async () => {
    if (isLooking) return
    isLooking = true
    const untilMs = now()
    await remind(store, seenUntil, untilMs).catch(error => console.error('The reminders have failed', error))
    seenUntil = untilMs
    isLooking = false
  }
  const timer = setInterval(() => void look(), lookEveryMs).unref()
  store.onClose(() => clearInterval(timer))
}

/** Of all that fell due after the one time and until the other. */
const remind = async (store: UserStore, afterMs: number, untilMs: number): Promise<void> => {
  const { enabled, default_reminder_minutes: usualMinutes } = store.of(calendarNotifications).get()
  // Nobody would hear of them, and the sample mail is only made when somebody asks.
  if (!enabled || !store.of(sessions).isAnyOpen()) return
  const calendar = await openCalendar(store)
  const coming = calendar.listReminders(afterMs, untilMs + LONGEST_MS)
  for (const { id, platform, title, startMs, reminder } of coming) {
    const minutes = reminder.mode === 'custom' ? reminder.minutesBefore : usualMinutes
    if (minutes === null) continue
    const dueMs = startMs - minutes * MINUTE_MS
    if (dueMs <= afterMs || dueMs > untilMs) continue
    store.of(notificationState).remind({
      delivery_id: `reminder-${id}-${dueMs}`,
      event_id: id,
      calendar_provider: platform,
      title,
      body: minutes === 0 ? 'Begins now' : `Begins in ${spanInWords(minutes)}`,
      deep_link: `vedovud://open_local_page?page=calendar_event&event_id=${encodeURIComponent(id)}`,
      occurred_at: new Date(startMs).toISOString(),
    })
  }
}

const spanInWords = (minutes: number): string => {
  const [unit, count] = minutes < 60 ? ['minute', minutes] : ['hour', minutes / 60]
  return count.toLocaleString('en', { style: 'unit', unit, unitDisplay: 'long' })
}
