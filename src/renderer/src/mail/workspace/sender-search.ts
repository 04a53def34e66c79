/*
 * Fills the search store with one sender, opens its overlay and records the tracking event.
 */
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { useSearchStore } from '../search/search-store.ts'

export const createSenderSearch = () => {
  const search = useSearchStore()
  return {
    /** Opens the search panel on all mail with this person. */
    onFindEmailsFrom({ email, displayName }: Readonly<{ email: string; displayName: string }>): void {
      // With an empty displayName, the address serves as the name too.
      search.setActiveContact({ email, displayName: displayName || email })
      search.setQuery('')
      search.clearInstant()
      search.openOverlay()
      track('mail_row_context_menu_find_from')
    },
  }
}
