// Checks the arguments for lists. An optional value of the wrong type counts as missing.

import { isActiveCategory } from '#shared/mail/categories.ts'
import { FOLDER_KEYS, type FolderKey } from '#shared/mail/folders.ts'
import { LIST_WINDOW_MAX_ROWS } from '#shared/mail/limits.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import type { WindowCursor } from '#shared/types/email.ts'
import type { ListFilters, ListWindowRequest } from '#shared/types/mail-lists.ts'

/**
 * Uses the account and folder if both are given, and otherwise needs a valid folderKey, so an
 * accountId alone is refused. A target index is rounded down and kept at 0 or more: 12.9 becomes
 * 12, and -3.7 becomes 0.
 */
export const parseWindowRequest = (value: unknown): ListWindowRequest => {
  const given = recordOf(value)
  const { op, targetIndex } = given
  if (op !== 'reload' && op !== 'up' && op !== 'jump') throw new Error('invalid_args')
  const [accountId, folderId] = [textOf(given.accountId), textOf(given.folderId)]
  // A damaged anchor is dropped, while damaged bounds are refused below.
  const anchor = parseCursor(given.anchor)
  return {
    ...(accountId && folderId ? { accountId, folderId } : { folderKey: requireFolderKey(given.folderKey) }),
    op,
    upper: parseBound(given.upper),
    lower: parseBound(given.lower),
    ...(isFiniteNumber(targetIndex) && { targetIndex: Math.max(0, Math.floor(targetIndex)) }),
    ...(anchor && { anchor }),
    ...(given.keepsPlace === true && { keepsPlace: true }),
    selectedIds: parseIds(given.selectedIds),
    ...parseLimit(given.limit),
    ...parseFilters(given),
  }
}

/**
 * The attachment filter has three states: true, false, and null for no filter. The other two flags
 * are off unless exactly true.
 */
export const parseFilters = (value: unknown): ListFilters => {
  const given = recordOf(value)
  return {
    filterUnread: given.filterUnread === true,
    filterFlagged: given.filterFlagged === true,
    filterAttachments: typeof given.filterAttachments === 'boolean' ? given.filterAttachments : null,
    searchTerm: textOf(given.searchTerm),
    stickyEmailIds: parseIds(given.stickyEmailIds),
    stickyThreadIds: parseIds(given.stickyThreadIds),
    ...(isActiveCategory(given.category) && { category: given.category }),
  }
}

/**
 * Rounds down first and then limits the range, so 0 becomes 1 and 7.9 becomes 7. Without a finite
 * number the key is left out, and the default of the reader applies.
 */
export const parseLimit = (limit: unknown): Readonly<{ limit?: number }> =>
  isFiniteNumber(limit) ? { limit: Math.min(Math.max(Math.floor(limit), 1), LIST_WINDOW_MAX_ROWS) } : {}

/**
 * Compares with the entries of the list instead of looking up a property, so an inherited name
 * such as 'constructor' is refused.
 */
export const requireFolderKey = (value: unknown): FolderKey => {
  const key = FOLDER_KEYS.find(each => each === value)
  if (!key) throw new Error('invalid_args')
  return key
}

/**
 * Accepts text that Date.parse can read and returns it unchanged.
 */
export const requireIsoTime = (value: unknown): string => {
  if (typeof value !== 'string' || Number.isNaN(Date.parse(value))) throw new Error('invalid_args')
  return value
}

const parseCursor = (value: unknown): WindowCursor | null => {
  const { ts, id } = recordOf(value)
  return isFiniteNumber(ts) && typeof id === 'string' && id !== '' ? { ts, id } : null
}

/** Refuses a damaged cursor: without it, the read would return other rows than the window has. */
const parseBound = (value: unknown): WindowCursor | null => {
  // A missing bound is allowed and differs from a damaged one.
  if (value === undefined || value === null) return null
  const cursor = parseCursor(value)
  if (!cursor) throw new Error('invalid_args')
  return cursor
}

/**
 * Drops single entries that are not text: ['m1', 7] becomes ['m1'], and a bare 'm1' becomes an
 * empty list.
 */
const parseIds = (value: unknown): readonly string[] =>
  Array.isArray(value) ? value.filter(id => typeof id === 'string') : []

/**
 * Number.isFinite converts nothing, so '12' fails as well as NaN and Infinity.
 */
const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value)
