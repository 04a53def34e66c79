import { onMounted, watch } from 'vue'
import { useCalendar } from './store/use-calendar.ts'

/**
 * Loads the events when a pane is mounted, and again when the user returns to it: it stays mounted while another mode
 * is on screen.
 */
export const loadEventsOnScreen = (isOnScreen: () => boolean): void => {
  const calendar = useCalendar()
  onMounted(() => {
    calendar.setCalendarPaneActive(isOnScreen())
    void calendar.init()
  })
  watch(isOnScreen, isShown => {
    calendar.setCalendarPaneActive(isShown)
    if (isShown) void calendar.refresh()
  })
}
