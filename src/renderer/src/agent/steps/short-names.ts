// What a chip or a running line has room for.

import { cutText } from '#shared/text/cut.ts'

const LONGEST = 30
const KEPT = 27

export const shorten = (text: string): string => (text.length > LONGEST ? `${cutText(text, KEPT)}…` : text)

/** The site of an address: "example.com" for "https://www.example.com/a". */
export const siteNameOf = (address: string): string => {
  const url = URL.parse(address)
  if (!url) return shorten(address)
  return url.hostname.replace(/^www\./, '') || address
}
