// The colours in which a mail is drawn, and how the colours that it brings are judged.

import { isAppThemeDark } from '../preferences/theme.ts'

export type EmailThemeColors = Readonly<{
  /** The pane that the mail sits on. */
  surface: string
  /** The background of quotes, code and tinted cells, one level above the pane. */
  surfaceContainer: string
  text: string
  link: string
  /** The colour of borders and rules. */
  secondaryContainer: string
}>

export type Rgb = Readonly<{ r: number; g: number; b: number }>

export const DARK_EMAIL_THEME: EmailThemeColors = {
  surface: '#1f1f1f',
  surfaceContainer: '#292929',
  text: '#c3c2c8',
  link: '#c4a8ff',
  secondaryContainer: '#303030',
}

export const LIGHT_EMAIL_THEME: EmailThemeColors = {
  surface: '#ffffff',
  surfaceContainer: '#f8f4fc',
  text: '#0d0f14',
  link: '#7f309c',
  secondaryContainer: '#dcd9e1',
}

export const getEmailThemeColors = (isDark: boolean): EmailThemeColors => {
  const master = isDark ? DARK_EMAIL_THEME : LIGHT_EMAIL_THEME
  // The page's tokens hold the colours of the current theme only.
  if (isDark !== isAppThemeDark()) return master
  return {
    surface: readRootToken('--color-bg-page', master.surface),
    surfaceContainer: isDark
      ? readRootToken('--color-bg-subtle', master.surfaceContainer)
      : master.surfaceContainer,
    text: isDark ? readRootToken('--color-text-secondary', master.text) : master.text,
    link: readRootToken('--color-text-link', master.link),
    secondaryContainer: readRootToken(
      isDark ? '--color-border-subtle' : '--color-border-default',
      master.secondaryContainer,
    ),
  }
}

const readRootToken = (name: string, fallback: string): string =>
  getComputedStyle(document.documentElement).getPropertyValue(name).trim() || fallback

const RGB_COLOR = /^rgba?\s*\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)\s*(?:,\s*([\d.]+)\s*)?\)$/i
const HEX_COLOR = /^#([\da-f]{3}|[\da-f]{6})$/i

/** Reads `#abc`, `#aabbcc` and `rgb()` with commas. A nearly transparent colour counts as none. */
export const parseColor = (value: string | undefined): Rgb | null => {
  const text = value?.trim() ?? ''
  const [, red, green, blue, alpha] = RGB_COLOR.exec(text) ?? []
  if (red) return Number(alpha) < 0.1 ? null : { r: Number(red), g: Number(green), b: Number(blue) }
  const digits = HEX_COLOR.exec(text)?.[1]
  if (!digits) return null
  const packed = Number.parseInt(digits.length === 3 ? digits.replace(/./g, '$&$&') : digits, 16)
  return { r: packed >> 16, g: (packed >> 8) & 255, b: packed & 255 }
}

/** Perceived brightness, 0 to 255. */
export const getLuminance = ({ r, g, b }: Rgb): number => 0.299 * r + 0.587 * g + 0.114 * b

const getChroma = ({ r, g, b }: Rgb): number => Math.max(r, g, b) - Math.min(r, g, b)

export const isChromatic = (color: Rgb): boolean => getChroma(color) > 30

/** True for pale tints, and for every grey on which the dark theme's text would fall below a contrast of 3. */
export const isLightBackground = (color: Rgb): boolean =>
  isChromatic(color) ? getLuminance(color) > 200 && getChroma(color) < 80 : getLuminance(color) > 96

export const isNearWhite = ({ r, g, b }: Rgb): boolean => Math.min(r, g, b) >= 248

/** True for a grey that does not reach a contrast of 4.5 on the dark surfaces. */
export const isDarkColor = (color: Rgb): boolean => getLuminance(color) < 150

/** The contrast as WCAG 2 defines it, from 1 to 21. */
export const contrastRatio = (first: Rgb, second: Rgb): number => {
  const ratio = (getRelativeLuminance(first) + 0.05) / (getRelativeLuminance(second) + 0.05)
  return Math.max(ratio, 1 / ratio)
}

const getRelativeLuminance = ({ r, g, b }: Rgb): number =>
  0.2126 * linearize(r) + 0.7152 * linearize(g) + 0.0722 * linearize(b)

const linearize = (channel: number): number => {
  const share = channel / 255
  return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
}
