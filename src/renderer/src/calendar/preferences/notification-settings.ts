// The user's reminder settings, which the server keeps. Only one request runs at a time; a choice made meanwhile is
// ignored.

import { tryOnScopeDispose } from '@vueuse/core'
import { ref, shallowRef } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { CalendarNotificationSettings } from '#shared/types/calendar-accounts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { useEventNotices } from '../event/event-notices.ts'

/**
 * Loading and saving both pass through `run`, which holds the lock, clears the old error and
 * stores the answer. Nothing is loaded until the caller calls `load`.
 */
export const useCalendarNotificationSettings = () => {
  const notices = useEventNotices()
  /** The settings as last loaded or saved. */
  const settings = shallowRef<CalendarNotificationSettings>()
  const busy = ref(false)
  const error = ref<'load' | 'save' | null>(null)

  // Never becomes true again. After a logout or the end of the scope, no request starts, and a
  // late answer no longer changes the settings.
  let isActive = true
  const end = (): void => {
    isActive = false
  }
  listenToMain(main => main.auth?.onLoggedOut(end))
  tryOnScopeDispose(end)

  const run = async (
    step: 'load' | 'save',
    request: () => Promise<IpcResult<CalendarNotificationSettings>>,
  ): Promise<void> => {
    // No await separates this test from setting `busy`, so two calls in a row cannot both get
    // through.
    if (!isActive || busy.value) return
    busy.value = true
    error.value = null
    const title = i18n.global.t('calendar.preferences.title')
    const tellFailure = notices.prepareFailure(title)
    const answer = await request()
    if (!isActive) {
      // The dialog is closed, so nobody would see `error`.
      if (step === 'save' && !answer.success) tellFailure('calendar.preferences.saveError')
      return
    }
    busy.value = false
    // A failure leaves the previous settings in place and only names the step that failed.
    if (answer.success) settings.value = answer.data
    else error.value = step
  }

  const load = (): Promise<void> =>
    run('load', () => callMain(main => main.calendar?.getNotificationSettings()))
  // Repeats a failed load only. The change of a failed save is not kept, so the user has to choose
  // again.
  whenServersAnswerAgain(() => {
    if (error.value === 'load') void load()
  })

  return {
    settings,
    busy,
    error,
    load,
    // Does nothing until a load has succeeded, since there are no settings to change before that.
    async save(change: Partial<CalendarNotificationSettings>): Promise<void> {
      if (settings.value)
        await run('save', () => callMain(main => main.calendar?.updateNotificationSettings(change)))
    },
  }
}
