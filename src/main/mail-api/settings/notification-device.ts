import { deviceConfigService } from '#main/foundation/device-identity.ts'

/** By this the server finds the notification settings of this device. Goes with every request about notifications. */
export const notificationDevice = () => ({ notification_device_id: deviceConfigService.getDeviceId() })
