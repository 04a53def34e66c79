// Defines the stored preferences: the first value of each key, and how to repair a damaged one. The type check fails
// for a key without a line here, because it would be lost at the next start.

import { sanitiseGuestPermissionDefaultsMap } from '#shared/calendar/guest-permissions.ts'
import { DEFAULT_ACCENT, isAccentId } from '#shared/config/accents.ts'
import { isDogfoodPrefKey } from '#shared/config/preference-keys.ts'
import { SWITCH_NAMES, SWITCHES, type SwitchName } from '#shared/config/switches.ts'
import { isMailNotificationMode } from '#shared/mail/notification-modes.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  type KeybindingOverride,
  UNDO_SEND_DELAY_OPTIONS,
  type UndoSendDelaySeconds,
  type UserConfig,
  type WindowBounds,
} from '#shared/types/user-config.ts'
import {
  repairCalendarSidebarOrder,
  repairFolderOrder,
  repairOpenWithApps,
  repairOpenWithByExtension,
} from './account-repairs.ts'
import { repairImapAwarenessLedger, repairMailboxHintLedger } from './ledger-repairs.ts'
import { isNonEmptyText, nonEmptyStringsOf, recordFrom } from './stored-values.ts'

/**
 * A stored record with a lower number goes through the migrations. Raising it makes existing files
 * migrate and be written again, even if no single step applies to them.
 */
export const CONFIG_VERSION = 6

const DEFAULT_UNDO_SEND_DELAY_SECONDS: UndoSendDelaySeconds = 0
/** The delay that early internal builds have stored. */
const LEGACY_DOGFOOD_UNDO_SEND_DELAY_SECONDS: UndoSendDelaySeconds = 10

/**
 * The first value comes from a function because some keys need a new one for each record. The
 * repair also receives undefined for a missing key, so it must return a usable value for that as
 * well.
 */
type Field<Value> = Readonly<{ first: () => Value; repair: (stored: unknown) => Value }>

/**
 * The same first value is handed out each time, including the empty objects and lists. They must
 * be replaced and not changed in place, or the change would show up in later default records.
 */
const field = <Value>(first: Value, repair: (stored: unknown) => Value): Field<Value> => ({
  first: () => first,
  repair,
})

/**
 * Accepts real booleans only: a stored 1 or "true" falls back to the first value.
 */
const flag = (first: boolean): Field<boolean> =>
  field(first, stored => (typeof stored === 'boolean' ? stored : first))

/** True only if exactly true was stored. */
const pending = field(false, stored => stored === true)

const textOrNull = field<string | null>(null, stored => (isNonEmptyText(stored) ? stored : null))

/** Returns the nearest option, or the smaller one of two that are equally near. */
export const coerceUndoSendDelaySeconds = (value: unknown): UndoSendDelaySeconds => {
  // NaN and the infinities have no nearest option, so they get the default.
  if (typeof value !== 'number' || !Number.isFinite(value)) return DEFAULT_UNDO_SEND_DELAY_SECONDS
  // The comparison is strict, so a tie keeps the option that came earlier. This is the smaller one
  // as long as the options are listed in ascending order: between 5 and 10, a value of 7.5 stays
  // at 5. Without a starting value, reduce throws on an empty list.
  return UNDO_SEND_DELAY_OPTIONS.reduce((nearest, option) =>
    Math.abs(option - value) < Math.abs(nearest - value) ? option : nearest,
  )
}

export const repairBounds = (stored: unknown): WindowBounds | null => {
  if (typeof stored !== 'object' || stored === null) return null
  const { width, height, x, y, maximized } = stored as Record<string, unknown>
  // Written as !(width > 0) so that NaN is refused too, which width <= 0 would let through. The
  // size is required, while a position or maximized flag of the wrong type is just left out.
  // Negative positions are kept.
  if (typeof width !== 'number' || typeof height !== 'number' || !(width > 0) || !(height > 0)) return null
  return {
    width,
    height,
    ...(typeof x === 'number' ? { x } : {}),
    ...(typeof y === 'number' ? { y } : {}),
    ...(typeof maximized === 'boolean' ? { maximized } : {}),
  }
}

export const repairKeybinding = (stored: unknown): KeybindingOverride => {
  // A string is taken as it is, even an empty one. A list keeps its non-empty strings, and if none
  // remain the command becomes unbound.
  if (typeof stored === 'string') return stored
  const steps = nonEmptyStringsOf(stored)
  return steps.length > 0 ? steps : null
}

/**
 * Object.fromEntries loses the link between names and fields, so the cast restores it. Each switch
 * starts with its value in the shared table and falls back to that value when damaged.
 */
const switches = Object.fromEntries(SWITCH_NAMES.map(name => [name, flag(SWITCHES[name])])) as Readonly<
  Record<SwitchName, Field<boolean>>
>

/**
 * Some lines treat a missing value differently from a damaged one. For updateChannel, undefined
 * gives 'beta', but another unknown value gives null, which is how leaving the beta is stored. A
 * version that is no number becomes 0, so that the migrations run.
 */
const FIELDS: { readonly [Key in keyof UserConfig]: Field<UserConfig[Key]> } = {
  version: field(CONFIG_VERSION, stored => (typeof stored === 'number' ? stored : 0)),
  clientId: {
    // Must be called for each record: a constant would give the same id to every default record
    // made in this process.
    first: () => crypto.randomUUID(),
    repair: stored => (isNonEmptyText(stored) ? stored : crypto.randomUUID()),
  },
  installPending: pending,
  firstRunPending: pending,
  locale: textOrNull,
  theme: field('system', stored => (stored === 'light' || stored === 'dark' ? stored : 'system')),
  accent: field(DEFAULT_ACCENT, stored => (isAccentId(stored) ? stored : DEFAULT_ACCENT)),
  windowBounds: field(null, repairBounds),
  detailWindowBounds: field(null, repairBounds),
  keybindings: field({}, stored =>
    recordFrom(stored, (value, id) => (id ? repairKeybinding(value) : undefined)),
  ),
  ...switches,
  aiWriteSpaceTrigger: flag(true),
  aiWriteSpaceOptoutRetired: flag(false),
  aiWriteAgenticEnabled: flag(true),
  undoSendDelaySeconds: field(DEFAULT_UNDO_SEND_DELAY_SECONDS, coerceUndoSendDelaySeconds),
  mailNotificationMode: field('all', stored => (isMailNotificationMode(stored) ? stored : 'all')),
  moveToApplicationsPromptedAt: field(0, stored =>
    typeof stored === 'number' && Number.isFinite(stored) && stored >= 0 ? stored : 0,
  ),
  moveToApplicationsNeverAsk: flag(false),
  hasNewMail: flag(false),
  sidebarFolderOrder: field({}, repairFolderOrder),
  calendarSidebarOrder: field({}, repairCalendarSidebarOrder),
  calendarGuestPermissionDefaults: field({}, sanitiseGuestPermissionDefaultsMap),
  openWithApps: field([], repairOpenWithApps),
  openWithByExtension: field({}, repairOpenWithByExtension),
  lastAppActiveReportedAt: textOrNull,
  dogfoodPrefs: field({}, stored =>
    recordFrom(stored, (value, key) =>
      isDogfoodPrefKey(key) && typeof value === 'boolean' ? value : undefined,
    ),
  ),
  updateChannel: field('beta', stored => (stored === undefined || stored === 'beta' ? 'beta' : null)),
  mailboxHintLedger: field({}, repairMailboxHintLedger),
  imapAwarenessLedger: field({}, repairImapAwarenessLedger),
  loginEntrySelectByEnv: field({}, stored => recordFrom(stored, value => value === true)),
  loginEndpoint: field(null, stored => (isNonEmptyText(stored) ? stored.trim() || null : null)),
  lastMailboxRemovedInAppUserIds: field([], nonEmptyStringsOf),
  notificationSettingsByUser: field({}, stored =>
    recordFrom(stored, value => (isRecord(value) ? value : undefined)),
  ),
}

/**
 * Goes through the keys of FIELDS and not those of a stored object, so the result has each known
 * key and no others. The values lose their types on the way through Object.fromEntries, hence the
 * cast.
 */
const buildRecord = (read: <Key extends keyof UserConfig>(key: Key) => UserConfig[Key]): UserConfig =>
  Object.fromEntries(
    (Object.keys(FIELDS) as (keyof UserConfig)[]).map(key => [key, read(key)]),
  ) as unknown as UserConfig

/**
 * Starts at the current version, so a new record has nothing to migrate.
 */
export const defaultConfig = (): UserConfig => buildRecord(key => FIELDS[key].first())

/** Returns the values that a newer version has stored. They are kept, so that it finds them again. */
export const unknownFieldsOf = (stored: object): Readonly<Record<string, unknown>> =>
  Object.fromEntries(Object.entries(stored).filter(([key]) => !Object.hasOwn(FIELDS, key)))

/** Repairs a parsed file, key by key. If there are `migrations`, the file has to be written again; they are logged. */
export const repairConfig = (stored: unknown): { config: UserConfig; migrations?: readonly string[] } => {
  // Throws instead of returning defaults, so that the caller can tell an unusable file from one
  // with some damaged values. Arrays need their own check because typeof calls them objects.
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) {
    throw new TypeError('The preferences are no record')
  }
  const values = stored as Record<string, unknown>
  // Reads own keys only, so that nothing inherited from the prototype passes for a stored value.
  const config = buildRecord(key => FIELDS[key].repair(Object.hasOwn(values, key) ? values[key] : undefined))
  // A higher version stays as it is: a record at 7 keeps its 7 and is not migrated.
  return config.version >= CONFIG_VERSION ? { config } : migrate(config)
}

/**
 * Works on values that are already repaired. The new version is set first, so the steps below must
 * test stored.version; config.version is already the current one.
 */
const migrate = (stored: UserConfig): { config: UserConfig; migrations: readonly string[] } => {
  let config: UserConfig = { ...stored, version: CONFIG_VERSION }
  const migrations: string[] = []
  // Only the exact old value is reset. A record at version 1 with a delay of 10 goes to 0, while
  // one at version 3 keeps its 10, and one at version 1 with another delay keeps that.
  if (stored.version < 2 && config.undoSendDelaySeconds === LEGACY_DOGFOOD_UNDO_SEND_DELAY_SECONDS) {
    config = { ...config, undoSendDelaySeconds: DEFAULT_UNDO_SEND_DELAY_SECONDS }
    migrations.push(
      `migrate v${stored.version}->2 reset legacy undoSendDelaySeconds to ${DEFAULT_UNDO_SEND_DELAY_SECONDS}`,
    )
  }
  // Switches the preference on once. A record at version 5 with false gets true, but a false
  // stored at version 6 does not come here again and is respected.
  if (stored.version < 6 && !config.aiWriteV2Enabled) {
    config = { ...config, aiWriteV2Enabled: true }
    migrations.push(`AI Write 2.0 preference enabled from_version:${stored.version} to_version:6`)
  }
  // The list may be empty, for example for a record at version 5 that already had the preference
  // on. It is returned all the same, because the new version number has to reach the file.
  return { config, migrations }
}
