import { deviceConfigService } from '#main/foundation/device-identity.ts'

/**
 * The server uses this id to find the notification settings of this device. Sent with every request about
 * notifications.
 */
export const notificationDevice = () => ({ notification_device_id: deviceConfigService.getDeviceId() })
