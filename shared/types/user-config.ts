import type { GuestPermissionDefaultsMap } from '#shared/calendar/guest-permissions.ts'
import type { AccentId } from '#shared/config/accents.ts'
import type { DogfoodPrefs } from '#shared/config/preference-keys.ts'
import type { SwitchName } from '#shared/config/switches.ts'
import type { ImapAwarenessEntry } from '#shared/mail/imap-awareness.ts'
import type { MailboxHintEntry } from '#shared/mail/mailbox-hints.ts'
import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import type { WireRecord } from '#shared/read-fields.ts'

export type ThemeChoice = 'light' | 'dark' | 'system'

export const UNDO_SEND_DELAY_OPTIONS = [0, 5, 10, 20, 30] as const
export type UndoSendDelaySeconds = (typeof UNDO_SEND_DELAY_OPTIONS)[number]

export type WindowBounds = Readonly<{
  width: number
  height: number
  x?: number
  y?: number
  maximized?: boolean
}>

/** One key combination, a sequence of them, or null for a command without a key. */
export type KeybindingOverride = string | readonly string[] | null

export type OpenWithApp = Readonly<{ path: string; name: string }>

/** Every preference of an installation. The record is never modified: a change makes a new one. */
export type UserConfig = Readonly<Record<SwitchName, boolean>> &
  Readonly<{
    version: number
    clientId: string
    installPending: boolean
    firstRunPending: boolean
    locale: string | null
    theme: ThemeChoice
    accent: AccentId
    windowBounds: WindowBounds | null
    detailWindowBounds: WindowBounds | null
    keybindings: Readonly<Record<string, KeybindingOverride>>
    aiWriteSpaceTrigger: boolean
    aiWriteSpaceOptoutRetired: boolean
    aiWriteAgenticEnabled: boolean
    undoSendDelaySeconds: UndoSendDelaySeconds
    mailNotificationMode: MailNotificationMode
    /** Epoch milliseconds; 0 for never. */
    moveToApplicationsPromptedAt: number
    moveToApplicationsNeverAsk: boolean
    hasNewMail: boolean
    /** Maps account ids and then scopes to folder ids. */
    sidebarFolderOrder: Readonly<Record<string, Readonly<Record<string, readonly string[]>>>>
    calendarSidebarOrder: Readonly<Record<string, readonly string[]>>
    calendarGuestPermissionDefaults: GuestPermissionDefaultsMap
    openWithApps: readonly OpenWithApp[]
    openWithByExtension: Readonly<Record<string, string>>
    lastAppActiveReportedAt: string | null
    dogfoodPrefs: DogfoodPrefs
    updateChannel: 'beta' | null
    /** Keyed by user id, then account id. */
    mailboxHintLedger: Readonly<Record<string, Readonly<Record<string, MailboxHintEntry>>>>
    /** Keyed by user id, then provider profile. */
    imapAwarenessLedger: Readonly<Record<string, Readonly<Record<string, ImapAwarenessEntry>>>>
    loginEntrySelectByEnv: Readonly<Record<string, boolean>>
    loginEndpoint: string | null
    lastMailboxRemovedInAppUserIds: readonly string[]
    /** Keyed by user id. The settings as the server last sent them. */
    notificationSettingsByUser: Readonly<Record<string, WireRecord>>
  }>

/** Whether the preferences were written to the disk. */
export type ConfigWriteOutcome = Readonly<{ ok: true } | { ok: false; errorClass: string }>
