const LONGEST_NAME_BYTES = 200
/** What is longer is no extension but a text with a dot in it. */
const LONGEST_EXTENSION_BYTES = 32

const SEPARATOR = /[/\\]/
const UNSAFE_CHARACTER = /[\p{Cc}\p{Zl}\p{Zp}\p{Bidi_Control}<>:"|?*]/gu
/** Begins only where a run begins: a name from outside can hold a hundred thousand dots. */
const TRAILING_DOTS_AND_BLANKS = /(?<![.\s])[.\s]+$/u
/** Windows takes these for devices, also with an extension. */
const DEVICE_NAME = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[0-9¹²³])\s*(\.|$)/i

/**
 * Makes a name from outside one that every system can store, inside the folder that it is meant for. Empty when
 * nothing is left of it.
 */
export const safeFileName = (name: string): string => {
  const plain = lastPartOf(name).toWellFormed().replace(UNSAFE_CHARACTER, '_')
  const shortened = shorten(plain.replace(TRAILING_DOTS_AND_BLANKS, ''))
  return DEVICE_NAME.test(shortened) ? `_${shortened}` : shortened
}

/** In lower case and without its dot, as the system sees it: "exe" for "a.pdf.exe". Empty when there is none. */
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

/** Never inside a character. */
const cutToBytes = (text: string, limit: number): string => {
  let [size, kept] = [0, '']
  for (const character of text) {
    size += Buffer.byteLength(character)
    if (size > limit) break
    kept += character
  }
  return kept
}
