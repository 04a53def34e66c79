// Changes the colour of an event, and shows a notice when that failed or did not reach the whole series.

import { ref } from 'vue'
import { useI18n } from 'vue-i18n'
import type { EventColourChange } from '../../store/event-colours.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import { useEventNotices } from '../event-notices.ts'
import { detailsTelemetry } from './details-telemetry.ts'

/** Each picker has its own instance, which saves one colour at a time. */
export const useColorChange = () => {
  const { t } = useI18n()
  const calendar = useCalendar()
  const notices = useEventNotices()
  const isSaving = ref(false)

  /** Returns whether the event now has the colour. */
  const changeColor = async (change: EventColourChange): Promise<boolean> => {
    if (isSaving.value) return false
    const { source } = change.event
    const isSameUser = notices.fence()
    const tellFailure = notices.prepareFailure()
    isSaving.value = true
    detailsTelemetry.colorStarted(source)
    const outcome = await calendar.setEventColor(change)
    isSaving.value = false
    if (!isSameUser()) return false
    if (outcome === 'failed' || outcome === 'clicked_failed') {
      detailsTelemetry.colorFailed(source)
      tellFailure('calendar.color.updateFailed')
      return false
    }
    detailsTelemetry.colorSucceeded(source)
    const logKey = 'calendar.color.seriesFallback'
    if (outcome === 'series_fallback') notices.showToast({ tone: 'info', text: t(logKey), logKey })
    return true
  }

  return { isSaving, changeColor }
}
