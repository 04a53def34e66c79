/** The beginning tells enough, and a long table would take longer for each word that arrives. */
const READ_LENGTH = 1000
const FROM_RIGHT = /[\p{Script=Arabic}\p{Script=Hebrew}]/u

/**
 * Not that of its first letter, as `dir="auto"` has it: in Arabic and Hebrew, sentences often begin with a Latin name. Empty
 * for what holds no letters and follows the text around it.
 */
export const directionOfHtml = (html: string): 'ltr' | 'rtl' | '' => {
  const text = html.slice(0, READ_LENGTH).replace(/<[^>]*>?|&\w+;/g, '')
  const letters: readonly string[] = text.match(/\p{L}/gu) ?? []
  const [first] = letters
  if (first === undefined) return ''
  const share = letters.filter(letter => FROM_RIGHT.test(letter)).length / letters.length
  // Names and subjects of mail can be half of a sentence in the other script. Then its beginning tells.
  return share > (FROM_RIGHT.test(first) ? 1 / 3 : 1 / 2) ? 'rtl' : 'ltr'
}
