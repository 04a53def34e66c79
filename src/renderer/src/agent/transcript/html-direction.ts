/** Only the beginning is read, because reading a long table for each word would be slow. */
const READ_LENGTH = 1000
const FROM_RIGHT = /[\p{Script=Arabic}\p{Script=Hebrew}]/u

/**
 * Returns the direction of most letters. `dir="auto"` uses only the first letter, but Arabic and Hebrew sentences often begin
 * with a Latin name. Empty for a text without letters, which follows the surrounding text.
 */
export const directionOfHtml = (html: string): 'ltr' | 'rtl' | '' => {
  const text = html.slice(0, READ_LENGTH).replace(/<[^>]*>?|&\w+;/g, '')
  const letters: readonly string[] = text.match(/\p{L}/gu) ?? []
  const [first] = letters
  if (first === undefined) return ''
  const share = letters.filter(letter => FROM_RIGHT.test(letter)).length / letters.length
  // Names and e-mail subjects in the other script can make up half of a sentence, so the first letter influences the limit.
  return share > (FROM_RIGHT.test(first) ? 1 / 3 : 1 / 2) ? 'rtl' : 'ltr'
}
