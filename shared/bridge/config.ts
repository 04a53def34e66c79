import type { GuestPermissions } from '#shared/calendar/guest-permissions.ts'
import type { DogfoodPrefKey } from '#shared/config/preference-keys.ts'
import { forEachSwitch } from '#shared/config/switches.ts'
import type { UserConfig } from '#shared/types/user-config.ts'
import { event, plainOperation } from './table.ts'

const read = <Key extends keyof UserConfig>() => plainOperation<[], UserConfig[Key]>()

/** Answers whether the value is stored. */
const write = <Arguments extends readonly unknown[]>() => plainOperation<Arguments, boolean>()
const writeSwitch = () => write<[value: boolean]>()

/** What the user's setting comes to, together with what the server says of the account. */
const readGate = () => plainOperation<[], boolean>()

/** The preferences of this installation. */
export const configTable = {
  setLocale: write<[locale: string]>(),
  getTheme: read<'theme'>(),
  setTheme: write<[theme: UserConfig['theme']]>(),
  getAccent: read<'accent'>(),
  setAccent: write<[accent: UserConfig['accent']]>(),
  /** In any window. */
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
  /** Null goes back to what the provider does. */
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

  /** Null is the channel that everybody has. */
  getUpdateChannel: read<'updateChannel'>(),
  setUpdateChannel: write<[channel: UserConfig['updateChannel']]>(),

  getDogfoodPrefs: read<'dogfoodPrefs'>(),
  setDogfoodPref: write<[key: DogfoodPrefKey, value: boolean]>(),
} as const
