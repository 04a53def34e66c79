/** The beginning tells enough, and a long table would take longer for each word that arrives. */
const READ_LENGTH = 1000

/**
 * Not that of its first letter, as `dir="auto"` has it: in Arabic and Hebrew, sentences often begin with a Latin name. Empty
 * for what holds no letters and follows the text around it.
 */
export const directionOfHtml = (html: string): 'ltr' | 'rtl' | '' => {
  const text = html.slice(0, READ_LENGTH).replace(/<[^>]*>?/g, '')
  const letters = text.match(/\p{L}/gu)?.length ?? 0
  if (letters === 0) return ''
  const fromRight = text.match(/[\p{Script=Arabic}\p{Script=Hebrew}]/gu)?.length ?? 0
  return fromRight * 3 > letters ? 'rtl' : 'ltr'
}
