// Repairs the stored records of accounts and file types. Invalid values are left out.

import type { OpenWithApp, UserConfig } from '#shared/types/user-config.ts'
import { isNonEmptyText, nonEmptyStringsOf, recordFrom } from './stored-values.ts'

/**
 * How many applications are read at most, in case the file is damaged: the recent ones, and those that are chosen for a
 * file type.
 */
const OPEN_WITH_STORED_MAX = 64

export const repairFolderOrder = (stored: unknown): UserConfig['sidebarFolderOrder'] =>
  recordFrom(stored, (scopes, accountId) => {
    if (!accountId) return undefined
    const kept = recordFrom(scopes, (ids, scope) =>
      scope && Array.isArray(ids) ? nonEmptyStringsOf(ids) : undefined,
    )
    return Object.keys(kept).length > 0 ? kept : undefined
  })

export const repairCalendarSidebarOrder = (stored: unknown): UserConfig['calendarSidebarOrder'] =>
  recordFrom(stored, (ids, section) => {
    const kept = nonEmptyStringsOf(ids)
    return section && kept.length > 0 ? kept : undefined
  })

export const repairOpenWithApps = (stored: unknown): readonly OpenWithApp[] => {
  const apps = new Map<string, OpenWithApp>()
  for (const entry of Array.isArray(stored) ? stored : []) {
    if (apps.size >= OPEN_WITH_STORED_MAX) break
    if (typeof entry !== 'object' || entry === null) continue
    const { path, name } = entry as Record<string, unknown>
    if (!isNonEmptyText(path) || apps.has(path)) continue
    apps.set(path, { path, name: isNonEmptyText(name) ? name : path })
  }
  return [...apps.values()]
}

export const repairOpenWithByExtension = (stored: unknown): UserConfig['openWithByExtension'] => {
  const handlers = recordFrom(stored, (path, extension) =>
    extension && isNonEmptyText(path) ? path : undefined,
  )
  return Object.fromEntries(
    Object.entries(handlers).map(([extension, path]) => [extension.toLowerCase(), path]),
  )
}
