/*
 * Builds the handlers through which windows read and change the user's preferences. Plain reads
 * are the store's own methods, while writes go through `settleConfigWrite`, so a window gets true
 * or false instead of the store's outcome. A colour write also sends the current colours to the
 * windows. The answers ending in `Effective` combine a feature check with the sign-in state, so
 * they wait until the session is restored.
 */
import { isZaraSemanticSearchEnabled } from '#main/ai/search/search-gate.ts'
import { isOneClickTidyEnabled } from '#main/ai/tidy/tidy-gate.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { AuthService } from '#main/session/auth-service.ts'
import type { UserInfoService } from '#main/session/profile/user-profile.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { forEachSwitch } from '#shared/config/switches.ts'
import { isSnoozeEnabled } from '#shared/mail/snooze.ts'
import type { ConfigWriteOutcome, UserConfig } from '#shared/types/user-config.ts'
import { isAiWriteV2Enabled, isDogfoodUser } from '../gates.ts'
import { pushEvent } from '../push-event.ts'
import type { HandlersOf } from '../registrar.ts'
import { settleConfigWrite } from './config-writes.ts'
import { storeLocale } from './locale-handlers.ts'

/**
 * The whole object is passed on to `storeLocale`, so it has to keep fitting `LocaleServices` too.
 */
export type ConfigServices = Readonly<{
  auth: Pick<AuthService, 'isLoggedIn'>
  /** Resolves when it is known whether anybody is signed in. */
  sessionRestored: () => Promise<void>
  config: UserConfigStore
  userInfo: Pick<UserInfoService, 'getUserCenterInfo' | 'refresh'>
  /**
   * A function, because windows open and close while the handlers live: each push asks for the
   * current list.
   */
  windows: () => readonly PlatformWindow[]
  /** Updates the background colour of every open window after a change of the theme. */
  syncWindowBackground: () => Promise<void>
}>

export const configHandlers = (services: ConfigServices) => {
  const { auth, config, sessionRestored, userInfo, windows, syncWindowBackground } = services

  // Drops the window and hands the remaining arguments to the store: a call with `(window, true)`
  // on the `hasNewMail` writer runs `setHasNewMail(true)`. `field` only names the preference in
  // the log and the tracked event. The store's methods are passed without the store, so they must
  // work without `this`.
  const writer =
    <Arguments extends readonly unknown[]>(
      field: keyof UserConfig,
      write: (...args: Arguments) => Promise<ConfigWriteOutcome>,
    ) =>
    (_window: PlatformWindow, ...args: Arguments) =>
      settleConfigWrite(field, write(...args))

  const colorWriter =
    <Value>(field: 'theme' | 'accent', write: (value: Value) => Promise<ConfigWriteOutcome>) =>
    async (_window: PlatformWindow, value: Value) => {
      // The write has to settle first, or the getters below could still return the old colours.
      const isStored = await settleConfigWrite(field, write(value))
      // Both colours are read back from the store, so the event carries the full pair although
      // only one was written. This also happens after a failed write, and the windows then get
      // what the store holds.
      const colors = { theme: config.getTheme(), accent: config.getAccent() }
      pushEvent(windows(), 'config', 'onColorsChanged', colors)
      // Not awaited, so the window's answer does not wait for the repainting. A failure is only
      // logged and leaves the result of the write as it is.
      syncWindowBackground().catch(error =>
        getLogger('main').warn('[Config] window background not changed', error),
      )
      return isStored
    }

  /** Waits for the session, because windows ask as soon as they open, and only once for each user. */
  const userGate = (isOn: () => Promise<boolean>) => async () => {
    // Asked too early, `isLoggedIn` could deny a user whose session is still being restored.
    await sessionRestored()
    // When nobody is signed in, the answer is false and `isOn` does not run at all.
    return auth.isLoggedIn() && isOn()
  }
  /** Checks a feature that internal users can switch on and off. */
  const internalGate = (isSwitchedOn: () => boolean) =>
    userGate(async () => isSwitchedOn() && (await isDogfoodUser(userInfo)))

  return {
    // Has its own path, because a new language must also reach the main process and the other
    // windows.
    setLocale: (window, locale) => storeLocale(services, window, locale),
    getTheme: config.getTheme,
    setTheme: colorWriter('theme', config.setTheme),
    getAccent: config.getAccent,
    setAccent: colorWriter('accent', config.setAccent),

    ...forEachSwitch('get', (_name, operation) => config[operation]),
    ...forEachSwitch('set', (name, operation) => writer(name, config[operation])),

    getHasNewMail: config.getHasNewMail,
    setHasNewMail: writer('hasNewMail', config.setHasNewMail),
    getSnoozeEffective: userGate(isSnoozeEnabled),
    getUndoSendDelaySeconds: config.getUndoSendDelaySeconds,
    setUndoSendDelaySeconds: writer('undoSendDelaySeconds', config.setUndoSendDelaySeconds),

    getSidebarFolderOrder: config.getSidebarFolderOrder,
    setSidebarFolderOrder: writer('sidebarFolderOrder', config.setSidebarFolderOrder),

    getCalendarSidebarOrder: config.getCalendarSidebarOrder,
    setCalendarSidebarOrder: writer('calendarSidebarOrder', config.setCalendarSidebarOrder),
    getCalendarGuestPermissionDefaults: config.getCalendarGuestPermissionDefaults,
    setCalendarGuestPermissionDefaults: writer(
      'calendarGuestPermissionDefaults',
      config.setCalendarGuestPermissionDefaults,
    ),
    getCalendarDezarudGroupChatEffective: internalGate(config.getCalendarDezarudGroupChatEnabled),

    getAiWriteAgenticEnabled: config.getAiWriteAgenticEnabled,
    getAiWriteSpaceOptoutRetired: config.getAiWriteSpaceOptoutRetired,
    getAiWriteSpaceTrigger: config.getAiWriteSpaceTrigger,
    setAiWriteSpaceTrigger: writer('aiWriteSpaceTrigger', config.setAiWriteSpaceTrigger),
    getAiWriteV2Effective: userGate(isAiWriteV2Enabled),

    getShowOneClickTidyEffective: userGate(isOneClickTidyEnabled),
    getShowZaraSemanticSearchEffective: userGate(isZaraSemanticSearchEnabled),

    getUpdateChannel: config.getUpdateChannel,
    setUpdateChannel: writer('updateChannel', config.setUpdateChannel),

    getDogfoodPrefs: config.getDogfoodPrefs,
    setDogfoodPref: writer('dogfoodPrefs', config.setDogfoodPref),
  } satisfies HandlersOf<'config'>
}
