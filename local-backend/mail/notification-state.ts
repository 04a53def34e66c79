import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import { keptRecords, keptValue } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'

type Modes = Readonly<{
  default_mode: MailNotificationMode
  accounts: Readonly<Record<string, Readonly<{ mode: MailNotificationMode }>>>
}>

type Change = Partial<Modes> & Readonly<{ enhanced_notifications_enabled?: boolean }>

const USER_MODES: Modes = { default_mode: 'all', accounts: {} }

const deviceModes = keptRecords<Modes>('device-notification-modes')
const enhancedOptIn = keptValue('enhanced-notifications', false)

/** Which new mail raises a notification: for the user, and for devices that have chosen differently. */
class NotificationState {
  readonly #store: UserStore
  #version = Date.now()

  constructor(store: UserStore) {
    this.#store = store
  }

  /** As this device sees them. */
  settings(deviceId: string) {
    const own = this.#store.of(deviceModes).get(deviceId)
    return {
      device_settings_supported: true,
      device_override: own !== undefined,
      device_limit_reached: false,
      enhanced_notifications_enabled: this.#store.of(enhancedOptIn).get(),
      ...(own ?? USER_MODES),
    }
  }

  /** The opt-in is the user's; modes belong to the device that sends them. */
  change(deviceId: string, { enhanced_notifications_enabled: isEnhanced, ...modes }: Change): void {
    const devices = this.#store.of(deviceModes)
    this.#store.transaction(() => {
      if (isEnhanced !== undefined) this.#store.of(enhancedOptIn).set(isEnhanced)
      if (Object.keys(modes).length > 0)
        devices.set(deviceId, { ...(devices.get(deviceId) ?? USER_MODES), ...modes })
    })
    this.#version += 1
  }

  reset(deviceId: string): void {
    this.#store.of(deviceModes).delete(deviceId)
    this.#version += 1
  }

  /** Nothing for a device that knows the present version. */
  snapshotAfter(version: string, deviceId: string) {
    if (version === String(this.#version)) return undefined
    return {
      version: String(this.#version),
      settings: this.settings(deviceId),
      classifications: [],
      classification_enabled: this.#store.of(enhancedOptIn).get(),
      unavailable_accounts: [],
    }
  }
}

export const notificationState = (store: UserStore): NotificationState => new NotificationState(store)

export const deviceOf = ({ query }: Readonly<{ query: URLSearchParams }>): string =>
  query.get('notification_device_id') ?? ''
