export type MobileAppStore = Readonly<{
  platform: 'ios' | 'android'
  /** For a click on this computer. */
  link: string
  /** The code that leads a phone there, ready for `src`. */
  picture: string
}>

/** Made while the UI is built, from `src/renderer/mobile-app.json`. */
declare const MOBILE_APP_STORES: readonly MobileAppStore[]

export const mobileAppStores = MOBILE_APP_STORES
