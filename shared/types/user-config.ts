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

/** One combination, a sequence of them, or null for a command that has been unbound. */
export type KeybindingOverride = string | readonly string[] | null

export type OpenWithApp = Readonly<{ path: string; name: string }>

/** Every preference of an installation. Records are values: a change makes a new one. */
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
    /** Milliseconds since the epoch; 0 for never. */
    moveToApplicationsPromptedAt: number
    moveToApplicationsNeverAsk: boolean
    hasNewMail: boolean
    /** Account id, then scope, to folder ids. */
    sidebarFolderOrder: Readonly<Record<string, Readonly<Record<string, readonly string[]>>>>
    calendarSidebarOrder: Readonly<Record<string, readonly string[]>>
    calendarGuestPermissionDefaults: GuestPermissionDefaultsMap
    openWithApps: readonly OpenWithApp[]
    openWithByExtension: Readonly<Record<string, string>>
    lastAppActiveReportedAt: string | null
    dogfoodPrefs: DogfoodPrefs
    updateChannel: 'beta' | null
    /** User id, then account id. */
    mailboxHintLedger: Readonly<Record<string, Readonly<Record<string, MailboxHintEntry>>>>
    /** User id, then provider profile. */
    imapAwarenessLedger: Readonly<Record<string, Readonly<Record<string, ImapAwarenessEntry>>>>
    loginEntrySelectByEnv: Readonly<Record<string, boolean>>
    loginEndpoint: string | null
    lastMailboxRemovedInAppUserIds: readonly string[]
    /** By user id, as the server last sent them. */
    notificationSettingsByUser: Readonly<Record<string, WireRecord>>
  }>

/** What a writer learns when the disk has answered. */
export type ConfigWriteOutcome = Readonly<{ ok: true } | { ok: false; errorClass: string }>
