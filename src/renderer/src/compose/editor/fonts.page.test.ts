/*
 * Checks how the composer's fonts are previewed and loaded, and how a body gets and loses the
 * wrapper with the default font. The wrapper must go on once, come off without a change to the
 * body, and carry a direction only for text that runs from the right. The last test switches the
 * UI to Hebrew, on which the direction of mixed sentences depends.
 */
import { expect, test } from 'vitest'
import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { localeToCjkPref } from '#renderer/core/i18n/cjk-fonts.ts'
import { fastestRun } from '#tests/support/page/fastest-run.ts'
import { speak } from '#tests/support/page/speak.ts'
import {
  CJK_GROUP_LOCALE,
  CJK_GROUP_ORDER,
  FONT_FAMILIES,
  fontPreview,
  unwrapBodyFontFamily,
  wrapBodyFontFamily,
} from './fonts.ts'

// For Calibri, Carlito wins over Segoe UI because it comes earlier in the stack, and it is a twin
// by its widths. Arial gets no face, since `sans-serif` is a system family. For ja-serif the Latin
// families do not count, and Noto Sans JP is not among the required ones.
test.for([
  ['Inter', ['Inter Variable'], { kind: 'native' }],
  ['Calibri', ['Carlito', 'Segoe UI'], { kind: 'twin', face: 'Carlito' }],
  ['Aptos', ['Segoe UI', 'Calibri'], { kind: 'substitute', face: 'Calibri' }],
  ['Arial', ['sans-serif'], { kind: 'substitute', face: null }],
  ['ja-sans', ['Noto Sans JP'], { kind: 'native' }],
  ['ja-serif', ['Times New Roman', 'Times', 'Noto Sans JP'], { kind: 'substitute', face: null }],
] as const)('%s on a machine with %s', ([value, installed, preview]) => {
  const option = FONT_FAMILIES.find(candidate => candidate.value === value)
  expect(option && fontPreview(option, family => installed.some(name => name === family))).toEqual(preview)
})

// A double quote would end the `style` attribute early.
test('every stack can stand in a style attribute, and every group has the locale of its script', () => {
  expect(
    FONT_FAMILIES.filter(({ stack }) => stack.includes('"') || !CSS.supports('font-family', stack)),
  ).toEqual([])
  expect(CJK_GROUP_ORDER.map(group => localeToCjkPref(CJK_GROUP_LOCALE[group]))).toEqual(CJK_GROUP_ORDER)
})

test.for([
  ['Calibri', 'Carlito'],
  ['Inter', 'Inter Variable'],
])('%s is drawn in the shipped %s, of which only the face in use is loaded', async ([value, family]) => {
  const listLoaded = () =>
    [...document.fonts].filter(face => face.family.includes(`${family}`) && face.status === 'loaded')
  // Must hold before the load, or the check below could count a face that was loaded earlier.
  expect(listLoaded()).toEqual([])
  await document.fonts.load(
    `italic bold 14px ${FONT_FAMILIES.find(option => option.value === value)?.stack}`,
    'Hi',
  )
  expect(listLoaded().map(({ style }) => style)).toEqual(['italic'])
})

test('a body gets the default font once', () => {
  const wrapped = wrapBodyFontFamily('<p>Hi</p>')
  // Blanks around the wrapper and the other kind of quotes do not hide it, and the body comes back
  // unchanged.
  for (const body of [' ', ` ${wrapped}\n`, wrapped.replaceAll("'", '&quot;')])
    expect(wrapBodyFontFamily(body)).toBe(body)
  // Another font, two wrappers side by side or text behind the wrapper each call for a new one.
  for (const body of ['Hi', '<div style="font-family:Aptos">Hi</div>', wrapped + wrapped, `${wrapped}PS`])
    expect(wrapBodyFontFamily(body)).toBe(wrapped.replace('<p>Hi</p>', body))
})

test('an answer with a long quote gets the default font in far less time than its HTML takes to be read', () => {
  // Begins with a `<div>` without attributes, which `isWrapped` turns down before it parses
  // anything.
  const body = `<div><br></div>${'<p>A line of the <b>quote</b></p>'.repeat(20_000)}`
  const parseMs = fastestRun(() => parseCanonicalInert(body))
  expect(fastestRun(() => wrapBodyFontFamily(body))).toBeLessThan(parseMs / 3)
})

test('a saved body loses the default font again, and nothing that somebody else has put around it', () => {
  // An HTML parser drops the first line break in a `<pre>`, so this body shows whether one gets
  // lost on the way.
  const body = '<pre>\n\nHi</pre><p>Ada</p>'
  expect(unwrapBodyFontFamily(wrapBodyFontFamily(body))).toBe(body)
  // One wrapper has a second style property, the other a second attribute. Either is enough to
  // keep it.
  const styled = wrapBodyFontFamily(body).replace('style="', 'style="color:red;')
  for (const other of [body, styled, styled.replace('color:red;', '').replace('<div', '<div id="a"')])
    expect(unwrapBodyFontFamily(other)).toBe(other)
})

const directionOf = (body: string) => {
  const wrapped = wrapBodyFontFamily(body)
  expect(unwrapBodyFontFamily(wrapped)).toBe(body)
  return / dir="(\w+)"/.exec(wrapped)?.[1]
}

test('Arabic and Hebrew arrive as they were written: from the right', () => {
  // Neither the Latin title nor the digit decides: the first letter of the visible text is Hebrew.
  const hebrew = '<p title="Hi">1.&nbsp;שלום, Ada.</p>'
  // A large picture before the text must not slow this down.
  const illustrated = `<img src="data:image/png;base64,${'A'.repeat(12_000_000)}">${hebrew}`
  expect([hebrew, illustrated, 'مرحبا', '<p>Hi, שלום</p>', '<p>1</p>'].map(directionOf)).toEqual([
    'rtl',
    'rtl',
    'rtl',
    undefined,
    undefined,
  ])
})

test('a Hebrew sentence that begins with a Latin name arrives from the right when it was written so', async () => {
  // Its first letter is Latin, but 11 of 14 are Hebrew. That majority counts only in a UI that
  // runs from the right.
  const sentence = '<div>PDF מצורף להודעה.</div>'
  expect(directionOf(sentence)).toBeUndefined()
  await speak('he-IL')
  // "Thanks," has no Hebrew letter. The line with "Hi" is mostly Hebrew, 3 letters of 5, but ends
  // with a comma, so the English line below it decides.
  const english = ['<div>Thanks,</div><div>דנה כהן, מנהלת הפרויקט</div>', '<p>Hi דנה,</p><p>See you!</p>']
  expect([sentence, ...english].map(directionOf)).toEqual(['rtl', undefined, undefined])
})
