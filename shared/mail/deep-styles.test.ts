/*
 * Feeds generated mail to `dropTooDeepStyles` and compares the exact HTML that comes back. Styles
 * nested 20,000 deep, far over the limit of 500, must go, while the markup around them and shallow
 * styles stay.
 */
import { expect, test } from 'vitest'
import { dropTooDeepStyles } from './deep-styles.ts'

const DEEP = 20_000
const sheet = (unit: string) => `<p>a</p><style>${unit.repeat(DEEP)}</style><p>b</p>`

// In several cases a closing bracket closes nothing, since it stands in a comment, a quoted text,
// an address or an escape, or does not match the open one, as in ":is(}".
test.each([
  'a{',
  ':not(',
  '@media all{',
  'a{/*}*/',
  'a{--b:"}";',
  'a{b:url(});',
  ':is(}',
  'a{\\}',
  'a&#123;',
])('removes a style sheet that nests "%s" too deeply, and keeps the mail', unit => {
  expect(dropTooDeepStyles(sheet(unit)).slice(0, 100)).toBe('<p>a</p><style></style><p>b</p>')
})

test('removes an attribute that nests too deeply, also an encoded one, and a sheet without an end', () => {
  const deep = 'color-mix(in srgb,red,'.repeat(DEEP)
  const html = `<p id=x style="color:${deep}" title="y">a</p><g fill='${'calc&lpar;'.repeat(DEEP)}'/>`
  // Without an end tag the sheet runs to the end of the mail, so only its opening tag is left.
  expect(dropTooDeepStyles(`${html}<style>${'a{'.repeat(DEEP)}`)).toBe('<p id=x title="y">a</p><g><style>')
})

test('removes a picture whose style sheet nests too deeply, and keeps others', () => {
  const draw = (style: string) => `<svg xmlns="http://www.w3.org/2000/svg"><style>${style}</style></svg>`
  const [deep, plain] = [draw('a{'.repeat(DEEP)), draw('a{color:red}')]
  const show = (svg: string) =>
    `<img src="data:image/svg+xml;base64,${btoa(svg)}"><p style="background:url(data:image/svg+xml,${encodeURIComponent(svg)})">`
  expect(dropTooDeepStyles(show(deep)).slice(0, 100)).toBe(
    '<img src="data:,"><p style="background:url(data:,)">',
  )
  expect(dropTooDeepStyles(show(plain))).toBe(show(plain))
})

test('keeps long style sheets and texts', () => {
  // Each repeat closes what it opens, except for the bracket in the comment: counting that one
  // would reach 20,000 and drop the sheet.
  const rules = '@media (width > 1px) { a:not(.b) { color: rgb(0, 0, 0) } /* ( */ }'.repeat(DEEP)
  const html = `<style>${rules}</style><p style="color:red">${':-( '.repeat(DEEP)}</p>`
  expect(dropTooDeepStyles(html) === html).toBe(true)
})
