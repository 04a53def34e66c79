import { onMounted, watch } from 'vue'
import { useCalendar } from './store/use-calendar.ts'

/** A pane stays mounted while another mode is on screen, and reads the events anew when the user comes back. */
export const followScreen = (isOnScreen: () => boolean): void => {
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
