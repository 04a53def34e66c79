import type { ListFilters, StateFilters } from '#shared/types/mail-lists.ts'

/** The three lists of a folder that keep a cursor. */
export type CursorView = 'all' | 'unread' | 'flagged'

export const DEFAULT_PAGE_SIZE = 50

export const selectCursorView = ({ filterUnread, filterFlagged }: StateFilters): CursorView => {
  if (filterFlagged === true) return 'flagged'
  return filterUnread === true ? 'unread' : 'all'
}

/** Returns the filters as the database takes them. A blank search term counts as none. */
export const toStoreFilters = (filters: ListFilters) => ({
  filterUnread: filters.filterUnread === true,
  filterFlagged: filters.filterFlagged === true,
  filterAttachments: filters.filterAttachments ?? null,
  searchTerm: filters.searchTerm?.trim() || null,
  stickyEmailIds: filters.stickyEmailIds ?? [],
  stickyThreadIds: filters.stickyThreadIds ?? [],
})
