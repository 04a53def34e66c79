// What a log line, an error message or a usage event may tell of an address or of an answer. Any query value can be
// a code, a signature, an address or a search text, so none is kept.

import { maskPrivateWords } from '#shared/telemetry/private-words.ts'

const LONGEST_PLAIN_SEGMENT = 12
const KEPT_OF_AN_ID = 6
const MARK = '…'

/** Origin, path and the names of the query, such as `https://host/api/auth?code=…`. */
export const redactUrlForLog = (address: string): string => {
  const url = URL.parse(address)
  if (!url) return `(no address)`
  const names = [...url.searchParams.keys()].map(name => `${shortenId(name)}=${MARK}`)
  const origin = url.host ? `${url.protocol}//${url.host}` : url.protocol
  return origin + shortenPath(url.pathname) + (names.length > 0 ? `?${names.join('&')}` : '')
}

/** The path alone, with ids shortened. */
export const safeUrlPath = (address: string): string => {
  const url = URL.parse(address)
  return url ? shortenPath(url.pathname) : '(no address)'
}

/** The names that the user has given to folders in the cloud follow. */
const FOLDER_NAMES = /(?<=\/api\/orvisto\/ls\/files\/).+/

const shortenPath = (path: string): string =>
  path.replace(FOLDER_NAMES, MARK).split('/').map(shortenId).join('/')

/** Words stay; of what looks like an id, an address or a token only the beginning does. */
const shortenId = (segment: string): string => {
  if (segment.includes('@') || /%40/i.test(segment)) return MARK
  if (segment.length <= LONGEST_PLAIN_SEGMENT || /^[a-z]+([_-][a-z]+)*$/.test(segment)) return segment
  return segment.slice(0, KEPT_OF_AN_ID) + MARK
}

const READ_CHARACTERS = 2000
const ADDRESS = /[a-z][a-z\d+.-]*:\\?\/\\?\/[^\s"'<>]+/gi
const MAIL_ADDRESS = /[^\s"'<>,:;=()[\]]+@[^\s"'<>,:;=()[\]]+/g
const NAMED_VALUE =
  /(code|token|secret|password|passwd|passphrase|signature|sig|session|session_?id|cookie|credential|authorization|key|verifier|ticket)(\\?["']?\s*[:=]\s*)((?:bearer|basic)\s+\S+|\\?["'][^"']*["']?|[^\s,;&}\])"'<>]+)/gi
const WORD = /[\w+~%=-]{6,}/g
const SHORTEST_ID = 20

/** The beginning of a text from outside, such as a failed answer, without anything that could be used or traced. */
export const redactText = (text: string, maximumLength = 500): string =>
  maskPrivateWords(text.slice(0, READ_CHARACTERS))
    .replace(ADDRESS, address => redactUrlForLog(address.replaceAll('\\', '')))
    .replace(MAIL_ADDRESS, MARK)
    .replace(NAMED_VALUE, (whole: string, name: string, separator: string, value: string) =>
      name.toLowerCase() === 'code' && isErrorCode(value) ? whole : name + separator + MARK,
    )
    .replace(WORD, word => (looksRandom(word) ? shortenRandom(word) : word))
    .slice(0, maximumLength)

/** "provider_error" and 503 tell what went wrong, and stay. A code to sign in with looks different. */
const isErrorCode = (value: string): boolean => /^\W*([a-z]+(_[a-z]+)*|\d{1,3})\W*$/i.test(value)

/** Each part fits in one way only. If there were two, a word of twenty parts would take years. */
const NAME = /^[a-z]*(\d{1,4}[a-z]*)?([_-][a-z]*(\d{1,4}[a-z]*)?)+$/i

/** Letters mixed with digits, or a long number. Names such as "ERR_SSL_SSLV3_ALERT" and dates are neither. */
const looksRandom = (word: string): boolean => {
  const isName = NAME.test(word)
  const isOneCase = word === word.toLowerCase() || word === word.toUpperCase()
  return /\d/.test(word) && (word.length >= 8 || /^\d+$/.test(word)) && !(isName && isOneCase)
}

/** The beginning of an id is enough to find it again. Of a short one it would be the better part. */
const shortenRandom = (word: string): string =>
  word.length < SHORTEST_ID ? MARK : word.slice(0, KEPT_OF_AN_ID) + MARK
