import { type ShallowRef, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import type { OutlookCategory } from '#shared/types/calendar-event.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import { loadEventSwatches } from './event-color.ts'

/** The Outlook categories of the mailbox with this address. Empty until they are loaded, and without an address. */
export const useOutlookCategories = (
  mailbox: () => string | null | undefined,
): Readonly<ShallowRef<readonly OutlookCategory[]>> => {
  const calendar = useCalendar()
  const categories = shallowRef<readonly OutlookCategory[]>([])
  const load = async (): Promise<void> => {
    const address = mailbox()
    if (!address) return
    const isStillWanted = (): boolean => mailbox() === address
    const found = await loadEventSwatches(address, calendar.loadOutlookCategories, isStillWanted)
    // A request sent before the network returned can fail after a later one has succeeded.
    if (found?.length) categories.value = found
  }
  watch(
    mailbox,
    () => {
      categories.value = []
      void load()
    },
    { immediate: true },
  )
  whenServersAnswerAgain(() => void load())
  return categories
}
