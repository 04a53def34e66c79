export type MobileAppStore = Readonly<{
  platform: 'ios' | 'android'
  /** The page that a click on this computer opens. */
  link: string
  /** The QR code that leads a phone to the page, ready for `src`. */
  picture: string
}>

/** Inserted while the UI is built, from `src/renderer/mobile-app.json`. */
declare const MOBILE_APP_STORES: readonly MobileAppStore[]

export const mobileAppStores = MOBILE_APP_STORES
