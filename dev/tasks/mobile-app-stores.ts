// Creates the links to the mobile app and their QR codes when the UI is built.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import encodeQR from 'qr'
import type { Plugin } from 'vite'
import type { MobileAppStore } from '#renderer/app/shell/mobile-app-stores.ts'

/** Settings of the build. If one is missing, the UI offers no mobile app. */
export type MobileAppSettings = Readonly<{
  /** Host and path of the service that leads a phone to its app store. */
  link?: string
  trackerToken?: string
  /** The web page of the Android app, and the app's id there. */
  storePage?: string
  packageId?: string
}>

/** The version of the QR codes. Both have the same, so that they look alike. */
const VERSION = 7
const MOST_CHARACTERS = 122
const QUIET_ZONE = 4
/** The plate behind the logo covers 5.8% of the code, which can still be read. */
const PLATE = 10.8
const MARK = 9

const root = join(import.meta.dirname, '../..')
const readRendererFile = (path: string): string => readFileSync(join(root, 'src/renderer', path), 'utf8')

/**
 * Draws a QR code. Its edges are smooth, because edges that snap to pixels make the squares uneven, and some
 * readers then fail.
 */
const drawCode = (text: string): string => {
  const rows = encodeQR(text, 'raw', { ecc: 'medium', version: VERSION, border: QUIET_ZONE })
  const path = rows
    .flatMap((row, y) =>
      [...row.map(Number).join('').matchAll(/1+/g)].map(
        ({ 0: run, index: x }) => `M${x} ${y}h${run.length}v1h-${run.length}z`,
      ),
    )
    .join('')
  const size = rows.length
  const centred = (side: number) => {
    const start = (size - side) / 2
    return `x="${start}" y="${start}" width="${side}" height="${side}"`
  }
  const mark = readRendererFile('public/icon.svg').replace('<svg', `<svg ${centred(MARK)}`)
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size} ${size}">`,
    `<path fill="#fff" d="M0 0h${size}v${size}H0z"/>`,
    `<path d="${path}"/>`,
    `<rect fill="#fff" ${centred(PLATE)} rx="2"/>`,
    mark,
    '</svg>',
  ].join('')
}

export const createMobileAppStores = (settings: MobileAppSettings): readonly MobileAppStore[] => {
  const { link, trackerToken, storePage, packageId } = settings
  if (!link || !trackerToken || !storePage || !packageId) return []
  const page = new URL(storePage)
  page.searchParams.set('id', packageId)

  const createStore = (platform: MobileAppStore['platform'], clickParameters: Record<string, string>) => {
    const parameters = {
      adj_t: trackerToken,
      adj_engagement_type: 'fallback_click',
      adj_campaign: 'desktop_client',
      adj_adgroup: platform,
    }
    const linkWith = (query: Record<string, string>) => `https://${link}?${new URLSearchParams(query)}`
    const address = linkWith(parameters)
    if (address.length > MOST_CHARACTERS)
      throw new Error(
        `The link to the mobile app has ${address.length} characters, but its QR code has room for ${MOST_CHARACTERS}. ` +
          `Shorten "link" in src/renderer/mobile-app.json: ${address}`,
      )
    return {
      platform,
      link: linkWith({ ...parameters, ...clickParameters }),
      picture: `data:image/svg+xml,${encodeURIComponent(drawCode(address))}`,
    }
  }
  const onComputer = { adj_redirect_macos: page.href, adj_redirect_windows: page.href }
  return [createStore('ios', {}), createStore('android', onComputer)]
}

export const mobileAppStores = (): Plugin => ({
  name: 'mobile-app-stores',
  config: () => {
    const settings: MobileAppSettings = JSON.parse(readRendererFile('mobile-app.json'))
    return { define: { MOBILE_APP_STORES: JSON.stringify(createMobileAppStores(settings)) } }
  },
})
