const LONGEST_NAME_BYTES = 200
/** A longer ending is not an extension, but part of a text with a dot in it. */
const LONGEST_EXTENSION_BYTES = 32

const SEPARATOR = /[/\\]/
const UNSAFE_CHARACTER = /[\p{Cc}\p{Zl}\p{Zp}\p{Bidi_Control}<>:"|?*]/gu
/** Matches only from the beginning of a run, because a name from outside can contain a hundred thousand dots. */
const TRAILING_DOTS_AND_BLANKS = /(?<![.\s])[.\s]+$/u
/** Names that Windows reserves for devices, also with an extension. */
const DEVICE_NAME = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[0-9¹²³])\s*(\.|$)/i

/**
 * Turns a name from outside into one that every system can store, and that stays inside its folder. Empty when nothing
 * is left.
 */
export const safeFileName = (name: string): string => {
  const plain = lastPartOf(name).toWellFormed().replace(UNSAFE_CHARACTER, '_')
  const shortened = shorten(plain.replace(TRAILING_DOTS_AND_BLANKS, ''))
  return DEVICE_NAME.test(shortened) ? `_${shortened}` : shortened
}

/**
 * Returns the extension in lower case without its dot, as the system sees it: "exe" for "a.pdf.exe". Empty when there
 * is none.
 */
export const fileExtension = (name: string): string =>
  /[^.]\.([^.]+)$/u.exec(lastPartOf(name).replace(TRAILING_DOTS_AND_BLANKS, ''))?.[1]?.toLowerCase() ?? ''

const lastPartOf = (path: string): string => path.split(SEPARATOR).at(-1) ?? ''

const shorten = (name: string): string => {
  if (Buffer.byteLength(name) <= LONGEST_NAME_BYTES) return name
  const dot = name.lastIndexOf('.')
  const ending = dot > 0 ? name.slice(dot) : ''
  const extension = Buffer.byteLength(ending) > LONGEST_EXTENSION_BYTES ? '' : ending
  const stem = name.slice(0, name.length - extension.length)
  const kept = cutToBytes(stem, LONGEST_NAME_BYTES - Buffer.byteLength(extension))
  return kept.replace(TRAILING_DOTS_AND_BLANKS, '') + extension
}

/** Cuts a text to a number of bytes, but never inside a character. */
const cutToBytes = (text: string, limit: number): string => {
  let [size, kept] = [0, '']
  for (const character of text) {
    size += Buffer.byteLength(character)
    if (size > limit) break
    kept += character
  }
  return kept
}
