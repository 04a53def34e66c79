// Clears what would outlive a sign-out: stored choices that name the user's calendars and colleagues, and the loaded
// holidays. The user's state empties itself.

import { listenToMain } from '#renderer/core/bridge.ts'
import { forgetUserAfterLogout } from '../stored-values.ts'
import type { CalendarContext } from './context.ts'

export const clearOnSignOut = ({ user, window }: Omit<CalendarContext, 'actions'>): void => {
  listenToMain(main => main.auth?.onLoggedOut(({ reason }) => forgetUserAfterLogout(reason)))
  user.onSignOut(() => {
    window.holidayOverlays = window.holidayOverlays.map(overlay => ({
      ...overlay,
      events: [],
      isLoading: false,
    }))
  })
}
