// Moving through time loads what is now in view. A sign-out moves to today too, but loads nothing: `fetchEvents` waits
// for the next user.

import { watch } from 'vue'
import type { CalendarContext } from './context.ts'

export const watchView = ({ actions }: CalendarContext<'refresh' | 'visibleWindow'>): void => {
  watch(
    () => JSON.stringify(actions.visibleWindow()),
    () => void actions.refresh(),
  )
}
