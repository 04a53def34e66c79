import type { MailSearchFilters } from '#shared/types/mail-search.ts'
import { isPlatformFilterId, type useSearchStore } from './search-store.ts'

export type SearchStore = ReturnType<typeof useSearchStore>

const WEEK_MS = 7 * 24 * 60 * 60 * 1000

/** Builds the request's filters from the store's filters and its pinned contact. */
export const buildFilters = ({ filters, activeContact }: SearchStore): MailSearchFilters => {
  const platform = filters.find(isPlatformFilterId)
  return {
    ...(filters.includes('has-attachment') && { hasAttachment: true }),
    ...(filters.includes('unread') && { unread: true }),
    ...(filters.includes('last-7-days') && { sinceMs: Date.now() - WEEK_MS }),
    ...(filters.includes('from-me') && { fromMe: true }),
    ...(platform && { platform }),
    ...(activeContact && { participant: activeContact.email }),
  }
}

/** Identifies the input of a search. Searches with the same key find the same mail. */
export const inputKeyOf = ({ query, filters, activeContact }: SearchStore): string =>
  JSON.stringify([query.trim(), filters.toSorted(), activeContact?.email])
