// What a chip or a running line has room for.

const LONGEST = 30
const KEPT = 27

export const shorten = (text: string): string => (text.length > LONGEST ? `${text.slice(0, KEPT)}…` : text)

/** The site of an address: "example.com" for "https://www.example.com/a". */
export const siteNameOf = (address: string): string => {
  const url = URL.parse(address)
  if (!url) return shorten(address)
  return url.hostname.replace(/^www\./, '') || address
}
