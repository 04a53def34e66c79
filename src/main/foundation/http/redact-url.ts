// Removes secrets and personal data from addresses and responses, for log lines, error messages and usage events. Any
// value in a query can be a code, a signature, an address or a search text, so none is kept.

import { maskPrivateWords } from '#shared/telemetry/private-words.ts'

const LONGEST_PLAIN_SEGMENT = 12
const KEPT_OF_AN_ID = 6
const MARK = '…'

/** Keeps the origin, the path and the names in the query, such as `https://host/api/auth?code=…`. */
export const redactUrlForLog = (address: string): string => {
  const url = URL.parse(address)
  if (!url) return `(no address)`
  const names = [...url.searchParams.keys()].map(name => `${shortenId(name)}=${MARK}`)
  const origin = url.host ? `${url.protocol}//${url.host}` : url.protocol
  return origin + shortenPath(url.pathname) + (names.length > 0 ? `?${names.join('&')}` : '')
}

/** Returns only the path, with shortened ids. */
export const safeUrlPath = (address: string): string => {
  const url = URL.parse(address)
  return url ? shortenPath(url.pathname) : '(no address)'
}

/** After this path come the names that the user has given to folders in the cloud. */
const FOLDER_NAMES = /(?<=\/api\/orvisto\/ls\/files\/).+/

const shortenPath = (path: string): string =>
  path.replace(FOLDER_NAMES, MARK).split('/').map(shortenId).join('/')

/** Keeps words, and only the beginning of anything that looks like an id, an address or a token. */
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

/** Returns the beginning of a text from outside, such as a failed response, without secrets and personal data. */
export const redactText = (text: string, maximumLength = 500): string =>
  maskPrivateWords(text.slice(0, READ_CHARACTERS))
    .replace(ADDRESS, address => redactUrlForLog(address.replaceAll('\\', '')))
    .replace(MAIL_ADDRESS, MARK)
    .replace(NAMED_VALUE, (whole: string, name: string, separator: string, value: string) =>
      name.toLowerCase() === 'code' && isErrorCode(value) ? whole : name + separator + MARK,
    )
    .replace(WORD, word => (looksRandom(word) ? shortenRandom(word) : word))
    .slice(0, maximumLength)

/**
 * Whether the value of "code" is an error code, such as "provider_error" or 503, which is kept. A code for signing in
 * looks different.
 */
const isErrorCode = (value: string): boolean => /^\W*([a-z]+(_[a-z]+)*|\d{1,3})\W*$/i.test(value)

/** Written so that each part can match in only one way. With two ways, a word of twenty parts would take years. */
const NAME = /^[a-z]*(\d{1,4}[a-z]*)?([_-][a-z]*(\d{1,4}[a-z]*)?)+$/i

/**
 * Whether a word mixes letters with digits or is a long number. Names such as "ERR_SSL_SSLV3_ALERT" and dates do not
 * count.
 */
const looksRandom = (word: string): boolean => {
  const isName = NAME.test(word)
  const isOneCase = word === word.toLowerCase() || word === word.toUpperCase()
  return /\d/.test(word) && (word.length >= 8 || /^\d+$/.test(word)) && !(isName && isOneCase)
}

/**
 * Keeps the beginning of a long id, which is enough to find it again. Of a short one too little would remain hidden.
 */
const shortenRandom = (word: string): string =>
  word.length < SHORTEST_ID ? MARK : word.slice(0, KEPT_OF_AN_ID) + MARK
