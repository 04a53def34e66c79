// Of which new mail the user is notified, as it is stored. A control shows another choice only when that is stored too.
// Without enhanced notifications this device keeps one choice for all accounts; with them the server keeps a mode for
// each.

import { computed, ref, shallowRef } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { showToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { isMailNotificationMode, type MailNotificationMode } from '#shared/mail/notification-modes.ts'
import type { Account } from '#shared/types/account.ts'
import type { CloudNotificationSettings } from '#shared/types/notifications.ts'
import { groupMailboxes } from './notification-options.ts'

/** The choice of an account without a mode of its own. */
export const DEFAULT_CHOICE = 'default'

type Failure = 'settings.notifications.loadFailed' | 'settings.notifications.saveFailed'

const log = getLogger('Settings')

export const useNotificationSettings = (isDisabled: () => boolean) => {
  const user = useUserScope()
  const mail = useMail()
  const internalUser = useInternalUser()
  const { track } = useTracking()

  const settings = shallowRef<CloudNotificationSettings>()
  const legacyMode = ref<'all' | 'none'>()
  const accounts = shallowRef<readonly Account[]>([])
  const isSaving = ref(false)
  const errorKey = ref<Failure>()
  /** What could not be read last time, and so may be out of date. */
  const missed = new Set<'settings' | 'legacy mode'>()

  const isEnhanced = computed(() => settings.value?.enhanced_notifications_enabled === true)
  const mayEnhance = computed(() => internalUser.dogfoodLoaded && internalUser.isDogfood)
  const isEnhancedOffered = computed(() => isEnhanced.value || mayEnhance.value)
  const isSwitchDisabled = computed(() => isDisabled() || isSaving.value || !settings.value)
  const areModesDisabled = computed(() => {
    if (isDisabled() || isSaving.value) return true
    if (!isEnhanced.value) return legacyMode.value === undefined
    return !settings.value?.device_settings_supported || settings.value.device_limit_reached === true
  })

  const showFailure = (key: Failure) => showToast({ text: i18n.global.t(key), logKey: key })
  const fail = (key: Failure) => {
    errorKey.value = key
    showFailure(key)
  }

  const readSettings = async (isQuiet: boolean) => {
    const isLatest = user.fenceLatest('settings')
    try {
      const stored = await mail.getNotificationSettings()
      if (!isLatest()) return
      settings.value = stored
      missed.delete('settings')
    } catch (error) {
      log.warn('[Settings] getNotificationSettings failed', error)
      if (!isLatest()) return
      missed.add('settings')
      if (!isQuiet && isEnhancedOffered.value) fail('settings.notifications.loadFailed')
    }
  }
  const readLegacyMode = async (isQuiet: boolean) => {
    const isLatest = user.fenceLatest('legacy mode')
    try {
      const stored = await mail.getLegacyNotificationMode()
      if (!isLatest()) return
      legacyMode.value = stored
      missed.delete('legacy mode')
    } catch (error) {
      log.warn('[Settings] getLegacyNotificationMode failed', error)
      if (!isLatest()) return
      missed.add('legacy mode')
      if (!isQuiet && !isEnhanced.value) fail('settings.notifications.loadFailed')
    }
  }
  const readStored = ({ isQuiet = false } = {}) =>
    Promise.all([readSettings(isQuiet), readLegacyMode(isQuiet)])

  const refresh = () => {
    errorKey.value = undefined
    return readStored()
  }
  const refreshAccounts = async () => {
    const isLatest = user.fenceLatest('accounts')
    try {
      const listed = await mail.listNotificationAccounts()
      if (isLatest()) accounts.value = listed
    } catch (error) {
      log.warn('[Settings] listNotificationAccounts failed', error)
    }
  }

  /** Stores a change, one at a time. The user is told of a failure while the settings are open. */
  const write = async (store: () => Promise<void>, tellFailure: (key: Failure) => void): Promise<boolean> => {
    const isShown = user.fence()
    isSaving.value = true
    // What is being read now may be older than the answer to the write.
    user.fenceLatest('settings')
    user.fenceLatest('legacy mode')
    let isStored = true
    try {
      await store()
    } catch (error) {
      log.warn('[Settings] Notification settings not saved', error)
      isStored = false
    }
    isSaving.value = false
    if (isShown()) {
      if (!isStored) tellFailure('settings.notifications.saveFailed')
      // Reads were dropped, and a change that was pushed meanwhile has not been read. Without a network that fails like
      // the write, of which the user has been told.
      void readStored({ isQuiet: !isStored })
    }
    return isStored
  }

  const writeTracked = async (
    change: Readonly<Record<string, string | boolean>>,
    store: () => Promise<void>,
  ) => {
    errorKey.value = undefined
    track('settings_notif_scope_change_started', change)
    const isStored = await write(store, fail)
    track(`settings_notif_scope_change_${isStored ? 'succeeded' : 'failed'}`, change)
  }

  /** Returns how to store a mode, for one account or as the general choice. Undefined if there is no such mode. */
  const storeOf = (mode: MailNotificationMode | null, mailboxId?: string) => {
    if (!isEnhanced.value) {
      if (mailboxId !== undefined || (mode !== 'all' && mode !== 'none')) return undefined
      return async () => {
        legacyMode.value = await mail.setLegacyNotificationMode(mode)
      }
    }
    if (mailboxId !== undefined)
      return async () => {
        settings.value = await mail.setAccountNotificationMode(mailboxId, mode)
      }
    return (
      mode &&
      (async () => {
        await mail.setNotificationMode(mode)
        settings.value = await mail.getNotificationSettings()
      })
    )
  }

  user.listen(main =>
    main.mail?.onAccountsUpdated(() => {
      void refreshAccounts()
      if (!isSaving.value) void refresh()
    }),
  )
  whenServersAnswerAgain(() => missed.size > 0 && !isSaving.value && void refresh())
  void refresh()
  void refreshAccounts()

  return {
    settings,
    legacyMode,
    isSaving,
    errorKey,
    isEnhanced,
    isEnhancedOffered,
    isSwitchDisabled,
    areModesDisabled,
    mailboxes: computed(() => groupMailboxes(accounts.value)),

    /** Saves a choice for one account, or for all that have no mode of their own. */
    async save(choice: string, mailboxId?: string): Promise<void> {
      const mode = mailboxId !== undefined && choice === DEFAULT_CHOICE ? null : choice
      if (areModesDisabled.value || (mode !== null && !isMailNotificationMode(mode))) return
      const store = storeOf(mode, mailboxId)
      if (store) await writeTracked({ mode: choice }, store)
    },

    async setEnhancedEnabled(enabled: boolean): Promise<void> {
      if (isSwitchDisabled.value || (enabled && !mayEnhance.value)) return
      await writeTracked({ setting: 'enhanced_notifications_enabled', enabled }, async () => {
        settings.value = await mail.setEnhancedNotificationsEnabled(enabled)
        // The choice may have changed since it was last shown, and is being read now.
        if (!isEnhanced.value) legacyMode.value = undefined
      })
    },

    /** Makes this device follow the user's other devices again. */
    async resetDeviceSettings(): Promise<void> {
      if (isSaving.value || isDisabled()) return
      await write(async () => {
        settings.value = await mail.resetDeviceNotificationSettings()
      }, showFailure)
    },
  }
}
