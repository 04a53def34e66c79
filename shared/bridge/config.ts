import type { GuestPermissions } from '#shared/calendar/guest-permissions.ts'
import type { DogfoodPrefKey } from '#shared/config/preference-keys.ts'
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

  getAutoLoadRemoteImages: read<'autoLoadRemoteImages'>(),
  setAutoLoadRemoteImages: writeSwitch(),
  getConversationViewEnabled: read<'conversationViewEnabled'>(),
  setConversationViewEnabled: writeSwitch(),
  getHasNewMail: read<'hasNewMail'>(),
  setHasNewMail: writeSwitch(),
  getShowFolderChips: read<'showFolderChips'>(),
  setShowFolderChips: writeSwitch(),
  getSnoozeEffective: readGate(),
  getUndoSendDelaySeconds: read<'undoSendDelaySeconds'>(),
  setUndoSendDelaySeconds: write<[seconds: UserConfig['undoSendDelaySeconds']]>(),

  getSidebarGmailFoldersExpanded: read<'sidebarGmailFoldersExpanded'>(),
  setSidebarGmailFoldersExpanded: writeSwitch(),
  getSidebarOutlookFoldersExpanded: read<'sidebarOutlookFoldersExpanded'>(),
  setSidebarOutlookFoldersExpanded: writeSwitch(),
  getSidebarFolderOrder: read<'sidebarFolderOrder'>(),
  setSidebarFolderOrder: write<[accountId: string, scope: string, folderIds: readonly string[]]>(),

  getCalendarSidebarOrder: read<'calendarSidebarOrder'>(),
  setCalendarSidebarOrder: write<[section: string, ids: readonly string[]]>(),
  getCalendarGuestPermissionDefaults: read<'calendarGuestPermissionDefaults'>(),
  /** Null goes back to what the provider does. */
  setCalendarGuestPermissionDefaults: write<[scope: string, flags: Partial<GuestPermissions> | null]>(),
  getCalendarDezarudGroupChatEnabled: read<'calendarDezarudGroupChatEnabled'>(),
  setCalendarDezarudGroupChatEnabled: writeSwitch(),
  getCalendarDezarudGroupChatEffective: readGate(),

  getAiWriteAgenticEnabled: read<'aiWriteAgenticEnabled'>(),
  getAiWriteAutoOpenOnReply: read<'aiWriteAutoOpenOnReply'>(),
  setAiWriteAutoOpenOnReply: writeSwitch(),
  getAiWriteSpaceOptoutRetired: read<'aiWriteSpaceOptoutRetired'>(),
  getAiWriteSpaceTrigger: read<'aiWriteSpaceTrigger'>(),
  /** Switching it on also ends the offer to switch it off, unless `retireOptout` is false. */
  setAiWriteSpaceTrigger: write<[value: boolean, retireOptout?: boolean]>(),
  getAiWriteV2Enabled: read<'aiWriteV2Enabled'>(),
  setAiWriteV2Enabled: writeSwitch(),
  getAiWriteV2Effective: readGate(),

  getShowOneClickTidy: read<'showOneClickTidy'>(),
  setShowOneClickTidy: writeSwitch(),
  getShowOneClickTidyEffective: readGate(),
  getShowZaraClassification: read<'showZaraClassification'>(),
  setShowZaraClassification: writeSwitch(),
  getShowZaraSemanticSearch: read<'showZaraSemanticSearch'>(),
  setShowZaraSemanticSearch: writeSwitch(),
  getShowZaraSemanticSearchEffective: readGate(),

  /** Null is the channel that everybody has. */
  getUpdateChannel: read<'updateChannel'>(),
  setUpdateChannel: write<[channel: UserConfig['updateChannel']]>(),

  getDogfoodPrefs: read<'dogfoodPrefs'>(),
  setDogfoodPref: write<[key: DogfoodPrefKey, value: boolean]>(),
} as const
