// The states of the user empty themselves. This ends what outlives them: choices on the device that name the user's
// calendars and colleagues, and the loaded days of the holidays.

import { listenToMain } from '#renderer/core/bridge.ts'
import { endStoredUser } from '../stored-values.ts'
import type { CalendarContext } from './context.ts'

export const endWithUser = ({ user, window }: Omit<CalendarContext, 'actions'>): void => {
  listenToMain(main => main.auth?.onLoggedOut(({ reason }) => endStoredUser(reason)))
  user.onSignOut(() => {
    window.holidayOverlays = window.holidayOverlays.map(overlay => ({
      ...overlay,
      events: [],
      isLoading: false,
    }))
  })
}
