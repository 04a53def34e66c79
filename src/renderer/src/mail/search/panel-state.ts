/*
 * Derives from the search store what the panel shows: one flat list of rows for the keyboard, and
 * one state for the content below the field.
 */
import type { FoundContact } from '#shared/types/contacts.ts'
import type { SearchStore } from './search-request.ts'
import type { SearchResultRow } from './search-store.ts'

/** A row that the keyboard can reach. */
export type PanelItem = Readonly<{ key: string }> &
  (Readonly<{ kind: 'contact'; contact: FoundContact }> | Readonly<{ kind: 'mail'; result: SearchResultRow }>)

/**
 * Contacts come first, and the arrow keys follow this order. The prefix keeps the key of a contact
 * apart from that of a message.
 */
export const listPanelItems = ({ contacts, mergedResults }: SearchStore): readonly PanelItem[] => [
  ...contacts.results.map(
    contact => ({ key: `contact ${contact.email}`, kind: 'contact', contact }) as const,
  ),
  ...mergedResults.map(result => ({ key: `mail ${result.email.id}`, kind: 'mail', result }) as const),
]

/** The content below the search field. */
export type PanelState =
  'empty' | 'failed' | 'results' | 'searching' | 'noContactMail' | 'noContactMatch' | 'noResults'

/**
 * The order of the checks decides: rows on hand win over a running search, and the texts for an
 * empty result wait until nothing runs.
 */
export const resolvePanelState = (store: SearchStore, isSearching: boolean): PanelState => {
  const hasQuery = store.query.trim() !== ''
  if (!hasQuery && !store.activeContact) return 'empty'
  // An error replaces older rows too, because they belong to another search.
  if (store.instant.status === 'error') return 'failed'
  if (store.hasContacts || store.hasInstantResults) return 'results'
  if (isSearching || store.sweepRunning) return 'searching'
  if (store.activeContact) return hasQuery ? 'noContactMatch' : 'noContactMail'
  return 'noResults'
}
