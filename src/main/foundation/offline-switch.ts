// Lets developers make the application behave as if there were no network.

let isForced = false

export const isOfflineForced = (): boolean => isForced

export const forceOffline = (isOn: boolean): void => {
  isForced = isOn
}
