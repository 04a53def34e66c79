// Lets the style of strangers load nothing from outside.

/** `null` where it cannot be told what the text loads. */
type HardenedCss = Readonly<{ css: string | null; blockedRemote: boolean }>

// A group that repeated for each character would fail at eight million of them, which a large picture can have. No two
// parts take the same characters: a stranger's long row of blanks or brackets would hold up the window.
const URL_VALUE = /url\s*\((\s*"[^"\\]*(?:\\.[^"\\]*)*"\s*|\s*'[^'\\]*(?:\\.[^'\\]*)*'\s*|[^'"()]*)\)/gis
/** The end of a string may be missing: a name can hold a long row of escaped quotes. Its first backslash stays outside. */
const COMMENTS_AND_STRINGS = /\/\*.*?\*\/|"[^"\\\n]*(?:\\.[^"\\\n]*)*"?|'[^'\\\n]*(?:\\.[^'\\\n]*)*'?/gs

export const isLoadable = (address: string, allowsRemote: boolean): boolean =>
  /^data:image\//i.test(address) || (allowsRemote && /^https:\/\//i.test(address))

export const hardenCss = (text: string, allowsRemote: boolean): HardenedCss => {
  const values: string[] = []
  let blockedRemote = false
  // Each value waits aside, so that a second look finds only forms that this one has missed.
  const rest = text.replaceAll('\0', '').replace(URL_VALUE, (value, argument: string) => {
    const address = argument.trim().replace(/^["']|["']$/g, '')
    const isKept = isLoadable(address.trim(), allowsRemote)
    if (!isKept) blockedRemote = true
    return `\0${values.push(isKept ? value : 'none') - 1}\0`
  })
  // An escape can spell `url`.
  const isUnclear = /url\s*\(|image-set/i.test(rest) || rest.replace(COMMENTS_AND_STRINGS, '').includes('\\')
  if (isUnclear) return { css: null, blockedRemote: true }
  return { css: rest.replace(/\0(\d+)\0/g, (_mark, index) => values[Number(index)] ?? ''), blockedRemote }
}
