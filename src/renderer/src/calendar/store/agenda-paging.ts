// Extends the agenda by pages of days. The events of the added days load by themselves.

import { computed } from 'vue'
import { getDateTimeFormat, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { addDays } from '../days.ts'
import type { CalendarContext } from './context.ts'
import { AGENDA_PAGE_DAYS } from './state.ts'

export const AGENDA_MAX_DAYS = 180

export const agendaPaging = ({ state }: CalendarContext) => {
  const agendaCanExtend = computed(() => state.agendaDaysLoaded + AGENDA_PAGE_DAYS <= AGENDA_MAX_DAYS)

  return {
    agendaCanExtend,

    /** Returns whether a page was added. */
    extendAgenda(): boolean {
      if (!agendaCanExtend.value) return false
      state.agendaDaysLoaded += AGENDA_PAGE_DAYS
      return true
    },

    /** The agenda's dates in the user's language, such as "May 8 – June 6, 2024". */
    agendaRangeLabel: computed((): string => {
      const { agendaFirstDay, agendaDaysLoaded } = state
      const lastDay = addDays(agendaFirstDay, agendaDaysLoaded - 1)
      const format = getDateTimeFormat(uiLocale(), { dateStyle: 'long', timeZone: 'UTC' })
      return format.formatRange(new Date(agendaFirstDay), new Date(lastDay))
    }),
  }
}
