/*
 * Runs the reminder composable without a component, in an effect scope of its own, on the one
 * event of an opened week. Three saves follow each other: 15 is accepted and read back, 30 cannot
 * be read back, and 60 is refused after the scope has ended. Each step starts from the state the
 * one before has left, so their order matters.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openWeek } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useCalendarEventReminder } from './event-reminder.ts'

test('a failed change is reported even after the event was closed, and a successful one is read back once', async () => {
  const { calendar, calendarApi, main } = await openWeek({
    title: 'Tea',
    startTime: '2027-03-08T10:00:00.000Z',
    endTime: '2027-03-08T11:00:00.000Z',
  })
  // Looks the event up at each call, so the composable also sees the object that the store puts in
  // its place after a change.
  const shown = () => {
    const [event] = calendar.visibleEvents
    if (!event) throw new Error('The event is not on screen')
    return event
  }
  const scope = effectScope()
  afterUse(() => scope.stop())
  const reminder = scope.run(() => useCalendarEventReminder(shown, () => true))
  if (!reminder) throw new Error('The scope has ended')
  await waitFor('the reminder', () => reminder.canSave.value)

  // Set up after the first load, so it counts just the reads that the save causes.
  const reads = vi.spyOn(calendarApi, 'getEvent')
  await reminder.save('15')
  // Gives the watcher of the event time to run; a needless reload would show up as a second read.
  await nextTick()
  expect(reads).toHaveBeenCalledOnce()
  expect([reminder.error.value, reminder.canSave.value]).toEqual([null, true])
  expect(shown().reminder).toEqual({ mode: 'custom', minutesBefore: 15 })

  // The write still succeeds, but the read-back finds nothing, so 15 has to stay.
  reads.mockResolvedValue(null)
  const lists = main.calendar.callsOf('listEvents')
  await reminder.save('30')
  await new Promise(resolve => setTimeout(resolve, 50))
  // A list would contain the new reminder at once and hide the failure.
  expect(main.calendar.callsOf('listEvents')).toEqual(lists)
  expect(reminder.error.value).toBe('save')
  expect(reminder.reminder.value).toEqual({ mode: 'custom', minutesBefore: 15 })

  vi.spyOn(calendarApi, 'updateEvent').mockRejectedValue(new Error('refused'))
  const saving = reminder.save('60')
  // The save has already taken its request number. Ending the scope raises the number, so the
  // failure goes to a toast instead of `error`.
  scope.stop()
  await saving
  const notice = { tone: 'error', text: 'The change was not saved. Try again.', subtext: isolate('Tea') }
  expect(useAppToast().toasts.value).toEqual([expect.objectContaining(notice)])
})
