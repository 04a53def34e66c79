// Loads events whenever other dates come into view. A sign-out also moves the views to today, but loads nothing:
// `fetchEvents` waits for the next user.

import { watch } from 'vue'
import { isCalendarCollabVisible } from '../collaboration-gate.ts'
import type { CalendarContext } from './context.ts'
import type { eventWindow } from './event-window.ts'
import type { overlays } from './overlays.ts'
import type { visibleWindow } from './visible-window.ts'

export const watchView = ({
  actions,
}: CalendarContext<typeof eventWindow | typeof overlays | typeof visibleWindow>): void => {
  watch(
    () => JSON.stringify(actions.visibleWindow()),
    () => void actions.refresh(),
  )
  watch(isCalendarCollabVisible, isVisible => {
    if (isVisible) actions.refreshOverlays()
  })
}
