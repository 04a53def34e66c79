/*
 * Turns the config file into a set of getters and setters for the simple preferences. Getters hand
 * out copies from the record in memory, while setters check or normalise their input and pass it
 * to the file, which changes memory and writes. Input that is refused or changes nothing mostly
 * ends in a skipped write, so that callers get an outcome either way. Settings that are maps are
 * replaced by a changed copy, never altered in place. The same repair functions that clean the
 * file at the start are used for bounds, key bindings and the undo delay, so a setter stores only
 * what a restart would keep.
 */
import { type AccentId, isAccentId } from '#shared/config/accents.ts'
import { isDogfoodPrefKey } from '#shared/config/preference-keys.ts'
import { forEachSwitch } from '#shared/config/switches.ts'
import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import type {
  ConfigWriteOutcome,
  KeybindingOverride,
  ThemeChoice,
  UserConfig,
} from '#shared/types/user-config.ts'
import type { ConfigFile } from './config-file.ts'
import { coerceUndoSendDelaySeconds, repairBounds, repairKeybinding } from './record.ts'
import { isNonEmptyText, ownValue, without } from './stored-values.ts'
import { skipWrite } from './write-outcome.ts'

/**
 * Maps each key to itself if its value is boolean and to never otherwise, then joins the results
 * into a union. A switch setter for a text preference thus fails the type check.
 */
type SwitchKey = {
  [Key in keyof UserConfig]: UserConfig[Key] extends boolean ? Key : never
}[keyof UserConfig]

/** The simple preferences. A setter changes the value at once, and resolves when it is written. */
export const preferences = (file: ConfigFile) => {
  // Returns a function instead of a value, so that each call reads the current record.
  const getter =
    <Key extends keyof UserConfig>(key: Key) =>
    (): UserConfig[Key] =>
      file.getCopy(key)

  // The key doubles as the subject of the log line, so renaming a preference changes the log as
  // well.
  const switchSetter = (key: SwitchKey) => (value: boolean) =>
    file.set(key, value, `${key} updated`, { value })

  return {
    isInstallPending: getter('installPending'),
    isFirstRunPending: getter('firstRunPending'),
    clearInstallPending: () => file.set('installPending', false),
    clearFirstRunPending: () => file.set('firstRunPending', false),

    getLocale: getter('locale'),
    setLocale: (locale: string | null) => file.set('locale', locale, 'Locale updated', { locale }),
    getTheme: getter('theme'),
    setTheme: (theme: ThemeChoice) => file.set('theme', theme, 'Theme updated', { theme }),
    getAccent: getter('accent'),
    // An unknown accent leaves the stored one in place, whereas the repair at the start would fall
    // back to the default.
    setAccent: (accent: AccentId) =>
      isAccentId(accent) ? file.set('accent', accent, 'Accent updated', { accent }) : skipWrite(),

    getWindowBounds: getter('windowBounds'),
    // The result is dropped, so the caller cannot wait for the write. Bounds without a positive
    // width and height are stored as null.
    setWindowBounds: (bounds: unknown): void => void file.set('windowBounds', repairBounds(bounds)),
    getDetailWindowBounds: getter('detailWindowBounds'),
    setDetailWindowBounds: (bounds: unknown): void =>
      void file.set('detailWindowBounds', repairBounds(bounds)),

    getKeybindings: getter('keybindings'),
    setKeybinding(commandId: string, combo: KeybindingOverride): Promise<ConfigWriteOutcome> {
      if (!isNonEmptyText(commandId)) return skipWrite()
      // A null here is a real override that leaves the command unbound. It differs from a missing
      // key, which leaves the command without an override.
      const keybindings = { ...file.current.keybindings, [commandId]: repairKeybinding(combo) }
      const outcome = file.commit({ keybindings }, 'keybindings')
      const words = Array.isArray(combo) ? combo.join('+') : (combo ?? 'unbound')
      file.info('Keybinding set', { commandId, combo: words })
      return outcome
    },
    // Compares with undefined and not with null, so that an unbound command can be cleared too. A
    // command without an override needs no write.
    clearKeybinding: (commandId: string) =>
      ownValue(file.current.keybindings, commandId) === undefined
        ? skipWrite()
        : file.set('keybindings', without(file.current.keybindings, commandId), 'Keybinding cleared', {
            commandId,
          }),
    clearAllKeybindings: () => file.set('keybindings', {}, 'Keybindings reset to defaults'),

    ...forEachSwitch('get', getter),
    ...forEachSwitch('set', switchSetter),
    getHasNewMail: getter('hasNewMail'),
    setHasNewMail: switchSetter('hasNewMail'),
    getMailNotificationMode: getter('mailNotificationMode'),
    setMailNotificationMode: (mode: MailNotificationMode) =>
      file.set('mailNotificationMode', mode, 'mailNotificationMode updated', { value: mode }),

    getUndoSendDelaySeconds: getter('undoSendDelaySeconds'),
    setUndoSendDelaySeconds(value: unknown): Promise<ConfigWriteOutcome> {
      // The type of the input is open, so it is first brought to one of the offered delays;
      // something that is no finite number becomes 0. The log shows the delay that was stored, not
      // the one that was passed.
      const seconds = coerceUndoSendDelaySeconds(value)
      return file.set('undoSendDelaySeconds', seconds, 'undoSendDelaySeconds updated', { value: seconds })
    },

    getAiWriteSpaceTrigger: getter('aiWriteSpaceTrigger'),
    getAiWriteSpaceOptoutRetired: getter('aiWriteSpaceOptoutRetired'),
    /**
     * When the user switches this on, the offer to switch it off ends too. An undo passes false, and only restores the
     * value.
     */
    setAiWriteSpaceTrigger(value: boolean, retireOptout = value): Promise<ConfigWriteOutcome> {
      const { aiWriteSpaceTrigger, aiWriteSpaceOptoutRetired } = file.current
      // Once retired, the offer stays retired whatever is passed. Starting from false and false,
      // (true) gives true and true, (true, false) gives true and false, and (false) changes
      // nothing and is skipped.
      const retired = aiWriteSpaceOptoutRetired || (value && retireOptout)
      if (value === aiWriteSpaceTrigger && retired === aiWriteSpaceOptoutRetired) return skipWrite()
      // Both values go into one commit, so the switch and the end of the offer cannot be stored
      // apart.
      const change = { aiWriteSpaceTrigger: value, aiWriteSpaceOptoutRetired: retired }
      const outcome = file.commit(change, 'aiWriteSpaceTrigger')
      file.info('aiWriteSpaceTrigger updated', { value, optoutRetired: retired })
      return outcome
    },
    getAiWriteAgenticEnabled: getter('aiWriteAgenticEnabled'),
    setAiWriteAgenticEnabled: switchSetter('aiWriteAgenticEnabled'),

    getDogfoodPrefs: getter('dogfoodPrefs'),
    setDogfoodPref(key: string, value: unknown): Promise<ConfigWriteOutcome> {
      // Unlike the setters that skip, this one reports a failure, so the caller can tell a refused
      // key or value from an unchanged one.
      if (!isDogfoodPrefKey(key) || typeof value !== 'boolean') {
        return Promise.resolve({ ok: false, errorClass: 'invalid_input' })
      }
      const dogfoodPrefs = { ...file.current.dogfoodPrefs, [key]: value }
      return file.set('dogfoodPrefs', dogfoodPrefs, 'dogfoodPrefs updated', { key, value })
    },

    getLoginEndpoint: getter('loginEndpoint'),
    setLoginEndpoint(endpointId: string | null): Promise<ConfigWriteOutcome> {
      // Null, an empty string and 'default' mean the same and are stored as null, which leaves one
      // form for "no choice".
      const chosen = !endpointId || endpointId === 'default' ? null : endpointId
      return file.set('loginEndpoint', chosen, 'loginEndpoint updated', { value: chosen ?? 'default' })
    },
    // An environment without an entry reads as false.
    getLoginEntrySelect: (environmentName: string): boolean =>
      ownValue(file.current.loginEntrySelectByEnv, environmentName) === true,
    setLoginEntrySelect(environmentName: string, value: boolean): void {
      const stored = file.current.loginEntrySelectByEnv
      // A missing entry counts as false here too, so setting false for a new environment adds no
      // key.
      if (!environmentName || (ownValue(stored, environmentName) === true) === value) return
      void file.commit(
        { loginEntrySelectByEnv: { ...stored, [environmentName]: value } },
        'loginEntrySelectByEnv',
      )
      file.info('loginEntrySelect updated', { env: environmentName, value })
    },

    getUpdateChannel: getter('updateChannel'),
    setUpdateChannel(channel: unknown): Promise<ConfigWriteOutcome> {
      // Every value but 'beta' becomes null. The null has to be stored, because a record without
      // this key is read as 'beta' at the next start.
      const chosen = channel === 'beta' ? 'beta' : null
      return file.set('updateChannel', chosen, 'updateChannel updated', { channel: chosen ?? 'default' })
    },

    getLastAppActiveReportedAt: getter('lastAppActiveReportedAt'),
    setLastAppActiveReportedAt: (at: string) => file.set('lastAppActiveReportedAt', at),
    getMoveToApplicationsNeverAsk: getter('moveToApplicationsNeverAsk'),
    setMoveToApplicationsNeverAsk: switchSetter('moveToApplicationsNeverAsk'),
    getMoveToApplicationsPromptedAt: getter('moveToApplicationsPromptedAt'),
    setMoveToApplicationsPromptedAt: (atMs: number) => file.set('moveToApplicationsPromptedAt', atMs),
  }
}
