import type { GuestPermissions } from '#shared/calendar/guest-permissions.ts'
import type { DogfoodPrefKey } from '#shared/config/preference-keys.ts'
import { forEachSwitch } from '#shared/config/switches.ts'
import type { UserConfig } from '#shared/types/user-config.ts'
import { event, plainOperation } from './table.ts'

const read = <Key extends keyof UserConfig>() => plainOperation<[], UserConfig[Key]>()

/** Returns whether the value was stored. */
const write = <Arguments extends readonly unknown[]>() => plainOperation<Arguments, boolean>()
const writeSwitch = () => write<[value: boolean]>()

/** Combines the user's setting with what the server says of the account. */
const readGate = () => plainOperation<[], boolean>()

/** The preferences of this installation. */
export const configTable = {
  setLocale: write<[locale: string]>(),
  getTheme: read<'theme'>(),
  setTheme: write<[theme: UserConfig['theme']]>(),
  getAccent: read<'accent'>(),
  setAccent: write<[accent: UserConfig['accent']]>(),
  /** Sent when any window has changed the colours. */
  onColorsChanged: event<Pick<UserConfig, 'theme' | 'accent'>>(),

  ...forEachSwitch('get', () => plainOperation<[], boolean>()),
  ...forEachSwitch('set', writeSwitch),

  getHasNewMail: read<'hasNewMail'>(),
  setHasNewMail: writeSwitch(),
  getSnoozeEffective: readGate(),
  getUndoSendDelaySeconds: read<'undoSendDelaySeconds'>(),
  setUndoSendDelaySeconds: write<[seconds: UserConfig['undoSendDelaySeconds']]>(),

  getSidebarFolderOrder: read<'sidebarFolderOrder'>(),
  setSidebarFolderOrder: write<[accountId: string, scope: string, folderIds: readonly string[]]>(),

  getCalendarSidebarOrder: read<'calendarSidebarOrder'>(),
  setCalendarSidebarOrder: write<[section: string, ids: readonly string[]]>(),
  getCalendarGuestPermissionDefaults: read<'calendarGuestPermissionDefaults'>(),
  /** Null restores the provider's defaults. */
  setCalendarGuestPermissionDefaults: write<[scope: string, flags: Partial<GuestPermissions> | null]>(),
  getCalendarDezarudGroupChatEffective: readGate(),

  getAiWriteAgenticEnabled: read<'aiWriteAgenticEnabled'>(),
  getAiWriteSpaceOptoutRetired: read<'aiWriteSpaceOptoutRetired'>(),
  getAiWriteSpaceTrigger: read<'aiWriteSpaceTrigger'>(),
  /** Switching it on also ends the offer to switch it off, unless `retireOptout` is false. */
  setAiWriteSpaceTrigger: write<[value: boolean, retireOptout?: boolean]>(),
  getAiWriteV2Effective: readGate(),

  getShowOneClickTidyEffective: readGate(),
  getShowZaraSemanticSearchEffective: readGate(),

  /** Null stands for the channel that everybody has. */
  getUpdateChannel: read<'updateChannel'>(),
  setUpdateChannel: write<[channel: UserConfig['updateChannel']]>(),

  getDogfoodPrefs: read<'dogfoodPrefs'>(),
  setDogfoodPref: write<[key: DogfoodPrefKey, value: boolean]>(),
} as const
