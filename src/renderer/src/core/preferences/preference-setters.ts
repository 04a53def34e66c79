// Setters for the user's preferences. Each returns whether the main process has stored the new value, and only then
// does the window take it over.

import {
  type GuestPermissions,
  guestPermissionKeysForScope,
  sanitiseGuestPermissionDefaults,
} from '#shared/calendar/guest-permissions.ts'
import { forEachSwitch, type SwitchName } from '#shared/config/switches.ts'
import { callMain, type MainProcess } from '../bridge.ts'
import { applyConfirmed, appPreferences, type GateName, readGate, startRequest } from './preferences.ts'
import { writePreference } from './write-preference.ts'

type Config = NonNullable<MainProcess['config']>
type Preferences = typeof appPreferences

const createSetter =
  <Name extends keyof Preferences>(
    name: Name,
    write: (config: Config, value: Preferences[Name]) => Promise<boolean>,
  ) =>
  async (value: Preferences[Name]): Promise<boolean> => {
    const isStored = await writeConfig(name, config => write(config, value))
    if (isStored) applyConfirmed({ [name]: value })
    return isStored
  }

const writeConfig = (name: string, write: (config: Config) => Promise<boolean>): Promise<boolean> =>
  writePreference(name, ({ config }) => config && write(config))

export const setUndoSendDelaySeconds = createSetter('undoSendDelaySeconds', (config, value) =>
  config.setUndoSendDelaySeconds(value),
)

/** Switches whose gate the main process works out again after a change. */
const GATES_OF_SWITCHES: Readonly<Partial<Record<SwitchName, GateName>>> = {
  aiWriteV2Enabled: 'aiWriteV2Effective',
  calendarDezarudGroupChatEnabled: 'calendarDezarudGroupChatEffective',
  showOneClickTidy: 'showOneClickTidyEffective',
  showZaraSemanticSearch: 'showZaraSemanticSearchEffective',
}

export const switchSetters = forEachSwitch('set', (name, operation) => {
  const set = createSetter(name, (config, value) => config[operation](value))
  const gate = GATES_OF_SWITCHES[name]
  return async (value: boolean): Promise<boolean> => {
    const isStored = await set(value)
    if (isStored && gate) await readGate(gate)
    return isStored
  }
})

/**
 * Switches writing with the assistant by the space key. Switching it on by hand also ends the offer to switch it off;
 * an undo passes false for `retireOptout` and only restores it.
 */
export const setAiWriteSpaceTrigger = async (
  value: boolean,
  { retireOptout = value }: { retireOptout?: boolean } = {},
): Promise<boolean> => {
  const isStored = await writeConfig('aiWriteSpaceTrigger', config =>
    config.setAiWriteSpaceTrigger(value, retireOptout),
  )
  if (isStored) applyConfirmed({ aiWriteSpaceTrigger: value })
  if (isStored && value && retireOptout) applyConfirmed({ aiWriteSpaceOptoutRetired: true })
  return isStored
}

export const setSidebarFolderOrder = async (
  accountId: string,
  scope: string,
  folderIds: readonly string[],
): Promise<boolean> => {
  const isStored = await writeConfig('sidebarFolderOrder', config =>
    config.setSidebarFolderOrder(accountId, scope, folderIds),
  )
  if (isStored) {
    const { sidebarFolderOrder: orders } = appPreferences
    const ofAccount = { ...orders[accountId], [scope]: [...folderIds] }
    applyConfirmed({ sidebarFolderOrder: { ...orders, [accountId]: ofAccount } })
  }
  return isStored
}

export const setCalendarSidebarOrder = async (section: string, ids: readonly string[]): Promise<boolean> => {
  const isStored = await writeConfig('calendarSidebarOrder', config =>
    config.setCalendarSidebarOrder(section, ids),
  )
  if (isStored)
    applyConfirmed({ calendarSidebarOrder: { ...appPreferences.calendarSidebarOrder, [section]: [...ids] } })
  return isStored
}

/**
 * Stores what new events of an account allow their guests. Null, or what the provider allows anyway, removes the
 * record.
 */
export const setCalendarGuestPermissionDefaults = async (
  scope: string,
  flags: Partial<GuestPermissions> | null,
): Promise<boolean> => {
  if (!scope) return false
  const kept = sanitiseGuestPermissionDefaults(flags, guestPermissionKeysForScope(scope))
  const isStored = await writeConfig('calendarGuestPermissionDefaults', config =>
    config.setCalendarGuestPermissionDefaults(scope, kept),
  )
  if (isStored) {
    const { [scope]: removed, ...others } = appPreferences.calendarGuestPermissionDefaults
    applyConfirmed({ calendarGuestPermissionDefaults: kept ? { ...others, [scope]: kept } : others })
  }
  return isStored
}

/** Switches the category tabs. The backend keeps this setting. The caller tells the user when it fails. */
export const setUnifiedCategoriesEnabled = async (enabled: boolean): Promise<boolean> => {
  const isLatest = startRequest('unifiedCategoriesChange')
  const answer = await callMain(main => main.mail?.updateUnifiedCategorySettings({ enabled, categories: [] }))
  if (answer.success && isLatest()) {
    // What is being read may be from before the change.
    startRequest('unifiedCategories')
    applyConfirmed({ unifiedCategoriesEnabled: answer.data.enabled })
  }
  return answer.success
}
