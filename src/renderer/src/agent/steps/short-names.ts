// Shortens texts for chips and for the line of a running step.

import { cutText } from '#shared/text/cut.ts'

const LONGEST = 30
const KEPT = 27

export const shorten = (text: string): string => (text.length > LONGEST ? `${cutText(text, KEPT)}…` : text)

/** Returns the site of an address, for example "example.com" for "https://www.example.com/a". */
export const siteNameOf = (address: string): string => {
  const url = URL.parse(address)
  if (!url) return shorten(address)
  return url.hostname.replace(/^www\./, '') || address
}
