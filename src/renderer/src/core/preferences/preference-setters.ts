// Every setter answers whether the main process has stored the new value, and only then does the window take it over.

import {
  type GuestPermissions,
  guestPermissionKeysForScope,
  sanitiseGuestPermissionDefaults,
} from '#shared/calendar/guest-permissions.ts'
import { bridge, type MainProcess } from '../bridge.ts'
import { appPreferences, type GateName, readGate, startQuestion, takeOver } from './preferences.ts'
import { writePreference } from './write-preference.ts'

type Config = NonNullable<MainProcess['config']>
type Preferences = typeof appPreferences

const setter =
  <Name extends keyof Preferences>(
    name: Name,
    write: (config: Config, value: Preferences[Name]) => Promise<boolean>,
  ) =>
  async (value: Preferences[Name]): Promise<boolean> => {
    const isStored = await store(name, config => write(config, value))
    if (isStored) takeOver({ [name]: value })
    return isStored
  }

const store = (name: string, write: (config: Config) => Promise<boolean>): Promise<boolean> =>
  writePreference(name, async () => {
    const { config } = bridge()
    return config && write(config)
  })

export const setAutoLoadRemoteImages = setter('autoLoadRemoteImages', (config, value) =>
  config.setAutoLoadRemoteImages(value),
)
export const setAiWriteAutoOpenOnReply = setter('aiWriteAutoOpenOnReply', (config, value) =>
  config.setAiWriteAutoOpenOnReply(value),
)
export const setUndoSendDelaySeconds = setter('undoSendDelaySeconds', (config, value) =>
  config.setUndoSendDelaySeconds(value),
)
export const setSidebarGmailFoldersExpanded = setter('sidebarGmailFoldersExpanded', (config, value) =>
  config.setSidebarGmailFoldersExpanded(value),
)
export const setSidebarOutlookFoldersExpanded = setter('sidebarOutlookFoldersExpanded', (config, value) =>
  config.setSidebarOutlookFoldersExpanded(value),
)
export const setConversationViewEnabled = setter('conversationViewEnabled', (config, value) =>
  config.setConversationViewEnabled(value),
)
export const setShowZaraClassification = setter('showZaraClassification', (config, value) =>
  config.setShowZaraClassification(value),
)
export const setShowFolderChips = setter('showFolderChips', (config, value) =>
  config.setShowFolderChips(value),
)

/** The main process works out anew what the setting comes to. */
const gatedSetter =
  (set: (value: boolean) => Promise<boolean>, gate: GateName) =>
  async (value: boolean): Promise<boolean> => {
    const isStored = await set(value)
    if (isStored) await readGate(gate)
    return isStored
  }

export const setAiWriteV2Enabled = gatedSetter(
  setter('aiWriteV2Enabled', (config, value) => config.setAiWriteV2Enabled(value)),
  'aiWriteV2Effective',
)
export const setCalendarDezarudGroupChatEnabled = gatedSetter(
  setter('calendarDezarudGroupChatEnabled', (config, value) =>
    config.setCalendarDezarudGroupChatEnabled(value),
  ),
  'calendarDezarudGroupChatEffective',
)
export const setShowOneClickTidy = gatedSetter(
  setter('showOneClickTidy', (config, value) => config.setShowOneClickTidy(value)),
  'showOneClickTidyEffective',
)
export const setShowZaraSemanticSearch = gatedSetter(
  setter('showZaraSemanticSearch', (config, value) => config.setShowZaraSemanticSearch(value)),
  'showZaraSemanticSearchEffective',
)

/** Switching it on by hand also ends the offer to switch it off; an undo passes false and only restores it. */
export const setAiWriteSpaceTrigger = async (
  value: boolean,
  { retireOptout = value }: { retireOptout?: boolean } = {},
): Promise<boolean> => {
  const isStored = await store('aiWriteSpaceTrigger', config =>
    config.setAiWriteSpaceTrigger(value, retireOptout),
  )
  if (isStored) takeOver({ aiWriteSpaceTrigger: value })
  if (isStored && value && retireOptout) takeOver({ aiWriteSpaceOptoutRetired: true })
  return isStored
}

export const setSidebarFolderOrder = async (
  accountId: string,
  scope: string,
  folderIds: readonly string[],
): Promise<boolean> => {
  const isStored = await store('sidebarFolderOrder', config =>
    config.setSidebarFolderOrder(accountId, scope, folderIds),
  )
  if (isStored) {
    const { sidebarFolderOrder: orders } = appPreferences
    const ofAccount = { ...orders[accountId], [scope]: [...folderIds] }
    takeOver({ sidebarFolderOrder: { ...orders, [accountId]: ofAccount } })
  }
  return isStored
}

export const setCalendarSidebarOrder = async (section: string, ids: readonly string[]): Promise<boolean> => {
  const isStored = await store('calendarSidebarOrder', config => config.setCalendarSidebarOrder(section, ids))
  if (isStored)
    takeOver({ calendarSidebarOrder: { ...appPreferences.calendarSidebarOrder, [section]: [...ids] } })
  return isStored
}

/** What new events of a mailbox allow their guests. Null, or what the provider does anyway, removes the record. */
export const setCalendarGuestPermissionDefaults = async (
  scope: string,
  flags: Partial<GuestPermissions> | null,
): Promise<boolean> => {
  if (!scope) return false
  const kept = sanitiseGuestPermissionDefaults(flags, guestPermissionKeysForScope(scope))
  const isStored = await store('calendarGuestPermissionDefaults', config =>
    config.setCalendarGuestPermissionDefaults(scope, kept),
  )
  if (isStored) {
    const { [scope]: _former, ...others } = appPreferences.calendarGuestPermissionDefaults
    takeOver({ calendarGuestPermissionDefaults: kept ? { ...others, [scope]: kept } : others })
  }
  return isStored
}

/** The mail server keeps this one. The caller tells the user when it fails. */
export const setUnifiedCategoriesEnabled = async (enabled: boolean): Promise<boolean> => {
  const isLatest = startQuestion('unifiedCategories')
  try {
    const answer = await bridge().mail?.updateUnifiedCategorySettings({ enabled, categories: [] })
    if (!answer?.success) return false
    if (isLatest()) takeOver({ unifiedCategoriesEnabled: answer.data.enabled })
    return true
  } catch {
    return false
  }
}
