// For developers: while it is on, the application behaves as if the machine had no network.

let isForced = false

export const isOfflineForced = (): boolean => isForced

export const forceOffline = (isOn: boolean): void => {
  isForced = isOn
}
