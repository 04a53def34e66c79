import namedColors from 'color-name'
import type { Rgb } from '#renderer/core/html/email-colors.ts'

/** A colour. The channels are whole numbers from 0 to 255; `a` runs from 0 to 1. */
export type Rgba = Rgb & Readonly<{ a: number }>

const NUMBER = String.raw`[+-]?(?:\d+(?:\.\d+)?|\.\d+)`
const SHARE = `(${NUMBER}%?)`
const GAP = String.raw`(?:\s*,\s*|\s+)`
const ALPHA_AND_END = String.raw`(?:\s*[,/]\s*${SHARE})?\s*\)$`

const HEX = /^#([\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/
const RGB = new RegExp(String.raw`^rgba?\(\s*${SHARE}${GAP}${SHARE}${GAP}${SHARE}${ALPHA_AND_END}`)
const HSL = new RegExp(
  String.raw`^hsla?\(\s*(${NUMBER})(?:deg)?${GAP}(${NUMBER}%)${GAP}(${NUMBER}%)${ALPHA_AND_END}`,
)

const NAMED_COLORS = new Map<string, Rgba>([
  ...Object.entries(namedColors).map(([name, [r, g, b]]) => [name, { r, g, b, a: 1 }] as const),
  ['transparent', { r: 0, g: 0, b: 0, a: 0 }],
])

/** Reads names, hex digits, `rgb()` and `hsl()`. Null for all else, such as variables, gradients and pictures. */
export const parseColorWithAlpha = (value: string | null | undefined): Rgba | null => {
  const text = value?.trim().toLowerCase()
  // Most elements of a mail name no colour.
  if (!text) return null
  return NAMED_COLORS.get(text) ?? parseHex(text) ?? parseRgb(text) ?? parseHsl(text)
}

const parseHex = (text: string): Rgba | null => {
  const digits = HEX.exec(text)?.[1]
  if (!digits) return null
  const pairs = digits.length <= 4 ? digits.replace(/./g, '$&$&') : digits
  const [r = 0, g = 0, b = 0, alpha = 255] = Uint8Array.fromHex(pairs)
  return { r, g, b, a: alpha / 255 }
}

const parseRgb = (text: string): Rgba | null => {
  const [, red, green, blue, alpha = '1'] = RGB.exec(text) ?? []
  if (!red || !green || !blue) return null
  const readChannel = (channel: string) => Math.round(readShare(channel, 255))
  return { r: readChannel(red), g: readChannel(green), b: readChannel(blue), a: readShare(alpha, 1) }
}

const parseHsl = (text: string): Rgba | null => {
  const [, degrees, saturation, lightness, alpha = '1'] = HSL.exec(text) ?? []
  if (!saturation || !lightness || !Number.isFinite(Number(degrees))) return null
  const hue = ((Number(degrees) % 360) + 360) % 360
  const light = readShare(lightness, 1)
  const reach = readShare(saturation, 1) * Math.min(light, 1 - light)
  // Computes a channel by the formula of the CSS standard.
  const toChannel = (offset: number) => {
    const sector = (offset + hue / 30) % 12
    return Math.round(255 * (light - reach * Math.max(-1, Math.min(sector - 3, 9 - sector, 1))))
  }
  return { r: toChannel(0), g: toChannel(8), b: toChannel(4), a: readShare(alpha, 1) }
}

/** Reads a number or a percentage, kept between 0 and `whole`. */
const readShare = (text: string, whole: number): number => {
  const number = Number.parseFloat(text)
  return Math.max(0, Math.min(whole, text.endsWith('%') ? (number * whole) / 100 : number))
}
