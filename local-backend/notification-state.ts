import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'

type Modes = Readonly<{
  default_mode: MailNotificationMode
  accounts: Readonly<Record<string, Readonly<{ mode: MailNotificationMode }>>>
}>

type Change = Partial<Modes> & Readonly<{ enhanced_notifications_enabled?: boolean }>

/** Which new mail raises a notification: for the user, and for devices that have chosen differently. */
class NotificationState {
  readonly #ofUser: Modes = { default_mode: 'all', accounts: {} }
  readonly #ofDevices = new Map<string, Modes>()
  #isEnhanced = false
  #version = Date.now()

  /** As this device sees them. */
  settings(deviceId: string) {
    const own = this.#ofDevices.get(deviceId)
    return {
      device_settings_supported: true,
      device_override: own !== undefined,
      device_limit_reached: false,
      enhanced_notifications_enabled: this.#isEnhanced,
      ...(own ?? this.#ofUser),
    }
  }

  /** The opt-in is the user's; modes belong to the device that sends them. */
  change(deviceId: string, { enhanced_notifications_enabled: isEnhanced, ...modes }: Change): void {
    this.#isEnhanced = isEnhanced ?? this.#isEnhanced
    if (Object.keys(modes).length > 0)
      this.#ofDevices.set(deviceId, { ...(this.#ofDevices.get(deviceId) ?? this.#ofUser), ...modes })
    this.#version += 1
  }

  reset(deviceId: string): void {
    this.#ofDevices.delete(deviceId)
    this.#version += 1
  }

  /** Nothing for a device that knows the present version. */
  snapshotAfter(version: string, deviceId: string) {
    if (version === String(this.#version)) return undefined
    return {
      version: String(this.#version),
      settings: this.settings(deviceId),
      classifications: [],
      classification_enabled: this.#isEnhanced,
      unavailable_accounts: [],
    }
  }
}

export const notificationState = (): NotificationState => new NotificationState()

export const deviceOf = ({ query }: Readonly<{ query: URLSearchParams }>): string =>
  query.get('notification_device_id') ?? ''
