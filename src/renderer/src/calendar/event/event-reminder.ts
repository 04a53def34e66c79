// Loads the reminder of the shown event from the server, and changes it. Another event can be shown while a request
// runs, so only the newest request may write.

import { tryOnScopeDispose } from '@vueuse/core'
import { computed, ref, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { isCalendarWriteSource, REMINDER_MINUTE_OPTIONS } from '#shared/calendar/constants.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarNotificationSettings } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent, EventReminder } from '#shared/types/calendar-event.ts'
import { titleOf } from '../grid/chip-text.ts'
import { useCalendar } from '../store/use-calendar.ts'
import { useEventNotices } from './event-notices.ts'

/**
 * `load` and `save` each take a number from `latestRequest` and compare it after every wait; a
 * mismatch means that they were overtaken and must leave the refs alone. Both getters are called
 * anew whenever they are needed, so the caller can switch to another event without calling this
 * again.
 */
export const useCalendarEventReminder = (event: () => CalendarEvent, editable: () => boolean) => {
  const calendar = useCalendar()
  const notices = useEventNotices()

  const reminder = shallowRef<EventReminder>()
  const reminderSource = ref<CalendarEvent['reminderSource']>()
  // Undefined until a load has succeeded, which keeps `canSave` false while the reminder on screen
  // comes from the event alone.
  const settings = shallowRef<CalendarNotificationSettings>()
  const loading = ref(false)
  const saving = ref(false)
  const error = ref<'load' | 'save' | null>(null)
  const busy = computed(() => loading.value || saving.value)

  // Nothing sets this back to true: after a logout or the end of the scope, `load` and `save` do
  // nothing.
  const isActive = ref(true)
  let latestRequest = 0

  const canSave = computed(() => {
    const { allDay, readOnly, source } = event()
    const isWritable = editable() && !allDay && !readOnly && isCalendarWriteSource(source)
    return isActive.value && isWritable && !busy.value && Boolean(settings.value && reminder.value)
  })

  const show = (shown: Pick<CalendarEvent, 'reminder' | 'reminderSource'>): void => {
    reminder.value = shown.reminder
    reminderSource.value = shown.reminderSource
  }

  // Passes the mailbox too: the same meeting can be in several mailboxes, each with its own reminder.
  const readEvent = async (): Promise<CalendarEvent | null> => {
    const { id: eventId, source: platform, accountEmail } = event()
    const answer = await callMain(main => main.calendar?.getEvent({ eventId, platform, accountEmail }))
    return answer.success ? answer.data : null
  }

  const load = async (): Promise<void> => {
    if (!isActive.value) return
    const request = ++latestRequest
    loading.value = true
    // A save that this load overtakes returns early and does not reset its own flag.
    saving.value = false
    error.value = null
    settings.value = undefined
    // Shows what the event itself says until the server has answered, so the previous event's
    // reminder disappears at once.
    show(event())
    const [settingsAnswer, read] = await Promise.all([
      callMain(main => main.calendar?.getNotificationSettings()),
      readEvent(),
    ])
    // `loading` stays untouched here, as it now belongs to the newer request.
    if (request !== latestRequest) return
    loading.value = false
    // Both answers are needed. An event that comes back without a reminder counts as not loaded;
    // the event's own value then stays on screen and cannot be changed.
    if (settingsAnswer.success && read?.reminder) {
      settings.value = settingsAnswer.data
      show(read)
    } else error.value = 'load'
  }

  /** Changes the reminder. The new one shows only once the server has returned it. */
  const save = async (value: string): Promise<void> => {
    const choice = readPickerValue(value)
    if (!choice || !canSave.value) return
    const request = ++latestRequest
    saving.value = true
    error.value = null
    // Kept for the whole save, since `event()` may return another event after a wait.
    const changed = event()
    const { source: platform, accountEmail } = changed
    // Prepared before the first wait, so that the notice names the event that was changed.
    const tellFailure = notices.prepareFailure(titleOf(changed))
    const { answer, readBack } = calendar.changeOwnPart(changed, ({ id: eventId }) =>
      callMain(main => main.calendar?.updateEvent({ eventId, platform, accountEmail, reminder: choice })),
    )
    const { success } = await answer
    if (request !== latestRequest) {
      // The event's details have been closed, so nobody would see `error`.
      if (!success) tellFailure('calendar.preferences.saveError')
      return
    }
    // After a refusal the event is read again to show what the server really has.
    const read = await (success ? readBack : readEvent())
    if (request !== latestRequest) return
    // Reset only after the read, because the watcher below skips reloads for the same event only
    // while this is set.
    saving.value = false
    if (read?.reminder) show(read)
    // A write that succeeded still counts as failed if its reminder cannot be read back.
    if (!success || !read?.reminder) error.value = 'save'
  }

  // Raising the number makes running requests outdated, so their late answers no longer reach the
  // refs.
  const end = (): void => {
    isActive.value = false
    latestRequest++
  }
  const stopListening = listenToMain(main =>
    main.auth?.onLoggedOut(() => {
      end()
      settings.value = undefined
      show({})
    }),
  )
  tryOnScopeDispose(() => {
    end()
    stopListening()
  })

  // Both sources are texts, so a new event object with the same key and reminder does not cause a
  // reload. Another key reloads even during a save; a changed reminder, say from 5 to 15 minutes,
  // reloads only when no save runs.
  watch(
    [() => calendarEventKey(event()), () => JSON.stringify([event().reminder, event().reminderSource])],
    ([key], [keyBefore]) => {
      // While a change is being saved, `save` itself shows the result.
      if (key !== keyBefore || !saving.value) void load()
    },
    { immediate: true },
  )

  whenServersAnswerAgain(() => {
    // Only loading is repeated by itself; a failed save waits for the user to choose again.
    if (error.value === 'load') void load()
  })

  return { reminder, reminderSource, settings, busy, loading, saving, error, canSave, load, save }
}

/**
 * Turns '15' into a custom reminder of 15 minutes. A text that is neither a mode nor one of the
 * offered minutes gives undefined, and `save` then does nothing.
 */
const readPickerValue = (value: string): EventReminder | undefined => {
  if (value === 'default' || value === 'none') return { mode: value }
  const minutesBefore = REMINDER_MINUTE_OPTIONS.find(minutes => String(minutes) === value)
  return minutesBefore === undefined ? undefined : { mode: 'custom', minutesBefore }
}
