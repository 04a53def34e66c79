// The stored preferences that belong to accounts, file types and users.

import {
  type GuestPermissions,
  guestPermissionKeysForScope,
  sanitiseGuestPermissionDefaults,
} from '#shared/calendar/guest-permissions.ts'
import { calendarAccountOrderKey, calendarSectionKind } from '#shared/calendar/sidebar-order.ts'
import { SIDEBAR_ROOT_SCOPE } from '#shared/mail/folder-ids.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { ConfigWriteOutcome } from '#shared/types/user-config.ts'
import type { ConfigFile } from './config-file.ts'
import { nonEmptyStringsOf, ownValue, without } from './stored-values.ts'
import { skipWrite } from './write-outcome.ts'

/** How many recently used applications the menu offers. */
export const OPEN_WITH_MRU_MAX = 8

/**
 * Joins the groups into one object over the same ConfigFile, so a change made through one method
 * is seen by the others at once. Method names must differ between the groups, because a later
 * spread would replace an earlier method.
 */
export const accountRecords = (file: ConfigFile) => ({
  ...sidebarOrders(file),
  ...guestPermissionDefaults(file),
  ...openWithRecords(file),
  ...lastMailboxRecord(file),
  ...notificationRecord(file),
})

/**
 * Folder orders are nested by account and then by scope, while calendar orders have one level of
 * sections. The setters replace the whole list of a key and return the outcome of the write. The
 * clearing methods do not report it.
 */
const sidebarOrders = (file: ConfigFile) => ({
  getSidebarFolderOrder: () => file.getCopy('sidebarFolderOrder'),
  setSidebarFolderOrder(
    accountId: string,
    scope: string,
    ids: readonly string[],
  ): Promise<ConfigWriteOutcome> {
    if (!accountId || !scope) return skipWrite()
    const stored = file.current.sidebarFolderOrder
    const kept = nonEmptyStringsOf(ids)
    // The account's other scopes are kept. With { a: ['1'], b: ['2'] } stored, setting b to ['3']
    // gives { a: ['1'], b: ['3'] }. An account without a record starts empty, since spreading
    // undefined adds nothing.
    const scopes = { ...ownValue(stored, accountId), [scope]: kept }
    const isRoot = scope === SIDEBAR_ROOT_SCOPE
    const outcome = file.commit(
      { sidebarFolderOrder: { ...stored, [accountId]: scopes } },
      'sidebarFolderOrder',
    )
    // This says that the memory has changed. The write is still under way, and ConfigFile logs its
    // failure separately.
    file.info('sidebarFolderOrder updated', {
      accountId: shortHash(accountId),
      scopeRoot: isRoot ? 1 : 0,
      count: kept.length,
    })
    return outcome
  },
  clearSidebarFolderOrderForAccount(accountId: string): void {
    const stored = file.current.sidebarFolderOrder
    // An account without a record causes neither a write nor a log line.
    if (ownValue(stored, accountId) === undefined) return
    void file.commit({ sidebarFolderOrder: without(stored, accountId) }, 'sidebarFolderOrder')
    file.info('sidebarFolderOrder cleared', { accountId: shortHash(accountId) })
  },

  getCalendarSidebarOrder: () => file.getCopy('calendarSidebarOrder'),
  setCalendarSidebarOrder(section: string, ids: readonly string[]): Promise<ConfigWriteOutcome> {
    if (!section) return skipWrite()
    const kept = nonEmptyStringsOf(ids)
    const calendarSidebarOrder = { ...file.current.calendarSidebarOrder, [section]: kept }
    const outcome = file.commit({ calendarSidebarOrder }, 'calendarSidebarOrder')
    // A section can contain an account id, so its kind is logged instead.
    file.info('calendarSidebarOrder updated', {
      sectionKind: calendarSectionKind(section),
      count: kept.length,
    })
    return outcome
  },
  clearCalendarSidebarOrderForAccount(accountId: string): void {
    const stored = file.current.calendarSidebarOrder
    const section = calendarAccountOrderKey(accountId)
    if (ownValue(stored, section) === undefined) return
    void file.commit({ calendarSidebarOrder: without(stored, section) }, 'calendarSidebarOrder')
    file.info('calendarSidebarOrder cleared', { accountId: shortHash(accountId) })
  },
})

const guestPermissionDefaults = (file: ConfigFile) => ({
  getCalendarGuestPermissionDefaults: () => file.getCopy('calendarGuestPermissionDefaults'),
  /**
   * Saves the guest permissions of an account's new events. Values that the provider would use anyway delete the stored
   * ones.
   */
  setCalendarGuestPermissionDefaults(scopeKey: string, flags: unknown): Promise<ConfigWriteOutcome> {
    const key = (scopeKey ?? '').trim().toLowerCase()
    const offered = guestPermissionKeysForScope(key)
    if (offered.length === 0) return skipWrite()
    const stored = file.current.calendarGuestPermissionDefaults
    const kept = sanitiseGuestPermissionDefaults(flags, offered)
    // With nothing to keep and nothing stored, there is nothing to delete either.
    if (!kept && ownValue(stored, key) === undefined) return skipWrite()
    const outcome = file.commit(
      { calendarGuestPermissionDefaults: kept ? { ...stored, [key]: kept } : without(stored, key) },
      'calendarGuestPermissionDefaults',
    )
    file.info(
      `calendarGuestPermissionDefaults ${kept ? 'set' : 'cleared'} ${guestPermissionWords(key, kept)}`,
    )
    return outcome
  },
  /** Deletes the records of the address at all providers. */
  clearCalendarGuestPermissionDefaultsForAccount(accountId: string): void {
    const address = accountId.slice(accountId.indexOf('-') + 1).toLowerCase()
    if (!address.includes('@')) return
    const stored = Object.entries(file.current.calendarGuestPermissionDefaults)
    const kept = stored.filter(([key]) => !key.endsWith(`:${address}`))
    if (kept.length === stored.length) return
    void file.commit(
      { calendarGuestPermissionDefaults: Object.fromEntries(kept) },
      'calendarGuestPermissionDefaults',
    )
    file.info('calendarGuestPermissionDefaults cleared', { scopes: stored.length - kept.length })
  },
})

const guestPermissionWords = (scopeKey: string, flags: Partial<GuestPermissions> | null): string => {
  const word = (key: keyof GuestPermissions) => flags?.[key] ?? 'omit'
  return [
    `platform:${scopeKey.split(':', 1)[0]}`,
    `modify:${word('guestsCanModify')}`,
    `invite_others:${word('guestsCanInviteOthers')}`,
    `see_guest_list:${word('guestsCanSeeOtherGuests')}`,
  ].join(' ')
}

/**
 * Two records work together: a list of applications, the latest first, and the path chosen for
 * each file type. An application that a file type names must stay in the list, however long ago it
 * was used.
 */
const openWithRecords = (file: ConfigFile) => ({
  getOpenWithApps: () => file.getCopy('openWithApps'),
  getOpenWithAppForExtension: (extension: string): string | undefined =>
    ownValue(file.current.openWithByExtension, extension.toLowerCase()),
  rememberOpenWithApp(extension: string, app: Readonly<{ path: string; name?: string }>): void {
    if (!app.path) return
    const { openWithApps, openWithByExtension } = file.current
    const key = extension.toLowerCase()
    // Without an extension, the application is remembered as recent but not chosen for a file
    // type.
    const handlers = key ? { ...openWithByExtension, [key]: app.path } : openWithByExtension
    // Taken from the new choices, so an application that has just been replaced for its last file
    // type is no longer protected.
    const stillNamed = new Set(Object.values(handlers))
    // Moves the application to the front without repeating it. The first eight stay, and later
    // ones stay if a file type names them, so the list can exceed OPEN_WITH_MRU_MAX.
    const apps = [
      { path: app.path, name: app.name || app.path },
      ...openWithApps.filter(other => other.path !== app.path),
    ].filter(({ path }, index) => index < OPEN_WITH_MRU_MAX || stillNamed.has(path))
    // Both records change in one commit, so neither is stored without the other. The field name
    // serves the log line of a failed write.
    void file.commit({ openWithApps: apps, openWithByExtension: handlers }, 'openWithApps')
    file.info('openWith app remembered', { ext: key || 'none', app: app.name ?? '' })
  },
  clearOpenWithForExtension(extension: string): void {
    const key = extension.toLowerCase()
    const stored = file.current.openWithByExtension
    if (!key || ownValue(stored, key) === undefined) return
    // The application stays in the list of recent ones. If it is past the limit, the next
    // rememberOpenWithApp drops it.
    void file.commit({ openWithByExtension: without(stored, key) }, 'openWithByExtension')
    file.info('openWith override cleared', { ext: key })
  },
  forgetOpenWithApp(path: string): void {
    const { openWithApps, openWithByExtension } = file.current
    const apps = openWithApps.filter(app => app.path !== path)
    const handlers = Object.entries(openWithByExtension).filter(([, handler]) => handler !== path)
    // The path may be in just one of the records, so a loss in either counts.
    const isKnown =
      apps.length < openWithApps.length || handlers.length < Object.keys(openWithByExtension).length
    if (!isKnown) return
    void file.commit(
      { openWithApps: apps, openWithByExtension: Object.fromEntries(handlers) },
      'openWithApps',
    )
    file.info('openWith app forgotten', { app: path })
  },
})

/** The users who have removed their last account here. They are asked to connect one again, and not greeted as new. */
const lastMailboxRecord = (file: ConfigFile) => {
  // Read anew at each call, because a commit replaces the record and a failed write can bring back
  // the earlier one.
  const userIds = () => file.current.lastMailboxRemovedInAppUserIds
  const replace = (ids: readonly string[]) =>
    void file.commit({ lastMailboxRemovedInAppUserIds: ids }, 'lastMailboxRemovedInAppUserIds')
  return {
    didRemoveLastMailboxInApp: (userId: string): boolean => userIds().includes(userId),
    markLastMailboxRemovedInApp(userId: string): void {
      // Keeps the list free of duplicates and of empty ids.
      if (!userId || userIds().includes(userId)) return
      replace([...userIds(), userId])
      file.info('lastMailboxRemovedInApp recorded')
    },
    clearLastMailboxRemovedInApp(userId: string): void {
      if (!userIds().includes(userId)) return
      replace(userIds().filter(id => id !== userId))
      file.info('lastMailboxRemovedInApp cleared')
    },
  }
}

const notificationRecord = (file: ConfigFile) => ({
  getNotificationSettings: (userId: string) => ownValue(file.current.notificationSettingsByUser, userId),
  keepNotificationSettings(userId: string, settings: WireRecord): void {
    const stored = file.current.notificationSettingsByUser
    // Unlike commit, set compares first, so equal settings that are already in the file are not
    // written again.
    void file.set('notificationSettingsByUser', { ...stored, [userId]: settings })
  },
})
