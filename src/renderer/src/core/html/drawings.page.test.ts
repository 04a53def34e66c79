/*
 * Feeds drawings to limitDrawings and checks both sides of it: what would keep the browser busy no
 * longer blocks the window, and ordinary drawings come out whole. One table holds drawings whose
 * parts show one another. They are shown inline, as an image and as a background, and one of them
 * returns as a data address in several spellings. The timed cases need a page that really draws,
 * while the others just read the tree that comes back.
 */
import { expect, onTestFinished, test } from 'vitest'
import { limitDrawings } from './drawings.ts'

const LEVELS = [1, 2, 3, 4, 5, 6, 7, 8, 9]
/**
 * The drawings also load as pictures, where they are read as XML. Without the first namespace they
 * would not be SVG there, and without the second the xlink prefix would be an error.
 */
const NAMESPACES = 'xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink"'
const SHAPE = '<rect width="9" height="9" fill="red"/>'

const draw = (content: string): string => `<svg ${NAMESPACES} width="100" height="100">${content}</svg>`

/** Each level shows the one below ten times. */
const nest = (open: string, close: string, show: (id: string) => string): string =>
  draw(
    `${open} id="a0">${SHAPE}${close}${LEVELS.map(level => `${open} id="a${level}">${show(`a${level - 1}`).repeat(10)}${close}`).join('')}${show('a9')}`,
  )

/**
 * In the plain copies nine levels of ten make 10^9 rectangles out of about a hundred elements. In
 * the other spelling %61 is the letter a, so #%610 points to a0 although the text of the two
 * differs. The large part is not nested and is caught by its count: 5201 elements times 201 is
 * 1,045,401, above the limit of 100,000.
 */
const NESTED: Readonly<Record<string, string>> = {
  copies: nest('<g', '</g>', id => `<use href="#${id}"/>`),
  'copies by another spelling': nest('<g', '</g>', id => `<use xlink:href="#%61${id.slice(1)}"/>`),
  patterns: nest(
    '<pattern width="1" height="1"',
    '</pattern>',
    id => `<path d="M0 0h9v9" fill="url(#${id})"/>`,
  ),
  masks: nest('<mask', '</mask>', id => `<path d="M0 0h9v9" mask="url(#${id})"/>`),
  'masks that insist': nest(
    '<mask',
    '</mask>',
    id => `<path d="M0 0h9v9" style="mask: url(#${id}) !important"/>`,
  ),
  outlines: nest('<clipPath', '</clipPath>', id => `<path d="M0 0h9v9" clip-path="url(#${id})"/>`),
  markers: nest('<marker', '</marker>', id => `<path d="M0 0L5 5L6 6" marker-mid="url(#${id})"/>`),
  'masks with copies of masked shapes': draw(
    `<mask id="m0">${SHAPE}</mask>${LEVELS.map(
      level =>
        `<g id="g${level}">${`<path d="M0 0h9v9" mask="url(#m${level - 1})"/>`.repeat(10)}</g><mask id="m${level}"><use href="#g${level}"/></mask>`,
    ).join('')}<path d="M0 0h99v99" mask="url(#m9)"/>`,
  ),
  'masks of copies within what they copy': draw(
    `<g id="g0">${SHAPE}</g>${LEVELS.map(
      level => `<g id="g${level}"><mask>${`<use href="#g${level - 1}"/>`.repeat(10)}</mask></g>`,
    ).join('')}`,
  ),
  'a large part that shows often': draw(
    `<g id="a">${'<g/>'.repeat(5000)}</g>${'<use href="#a"/>'.repeat(200)}`,
  ),
}

const limit = (html: string): HTMLElement => {
  const { body } = document.implementation.createHTMLDocument('')
  body.innerHTML = html
  limitDrawings(body)
  return body
}

const show = async (html: string): Promise<void> => {
  const place = document.createElement('div')
  onTestFinished(() => place.remove())
  place.append(...limit(html).childNodes)
  document.body.append(place)
  // A callback runs before its own frame is painted, so a single one would not prove that the
  // drawing was painted.
  for (let frame = 0; frame < 3; frame++) await new Promise(resolve => requestAnimationFrame(resolve))
}

test.each(Object.keys(NESTED))('nested %s do not block the window', async name => {
  const start = performance.now()
  await show(NESTED[name] ?? '')
  const picture = `data:image/svg+xml;base64,${btoa(NESTED[name] ?? '')}`
  await show(`<img src="${picture}"><p style="height: 99px; background: url(${picture})">`)
  // One budget covers the drawing inline, as an image and as a background.
  expect(performance.now() - start).toBeLessThan(5000)
})

const NESTED_PICTURE = encodeURIComponent(NESTED.copies ?? '')
const DEEP_PICTURE = encodeURIComponent(draw(`<style>${'a{'.repeat(20_000)}</style>`))

// Each row writes the same address in another way that browsers understand. In the style with
// escapes, \64 is the letter d and \3a the colon.
test.each([
  ['an attribute', data => `<img src="data:image/svg+xml,${data}">`],
  ['an attribute with a character by its number', data => `<img src="data&#58;image/svg+xml,${data}">`],
  ['an attribute with a tab', data => `<img src=" DA\tTA: image/svg+xml ,${data}">`],
  ['a list of sizes', data => `<img srcset="data:image/svg+xml,${data} 2x">`],
  ['another drawing', data => `<svg><image xlink:href="data:image/svg+xml,${data}" /></svg>`],
  [
    'an animation',
    data => `<svg><image><set attributeName="href" to="data:image/svg+xml,${data}"/></image></svg>`,
  ],
  ['a style', data => `<p style="background: url(data:image/svg+xml,${data})">`],
  ['a style with escapes', data => `<p style="background: url('\\64 ata\\3a image/svg+xml,${data}')">`],
  ['a sheet', data => `<p>a</p><style>p { background: image-set("data:image/svg+xml,${data}" 1x) }</style>`],
] satisfies [string, (data: string) => string][])(
  'a picture in %s stays if it is a plain drawing',
  (_, write) => {
    const frame = '<clipPath id="b"><path d="M0 0h9v9"/></clipPath>'
    const plain = encodeURIComponent(
      draw(`<linearGradient id="a"/>${frame}<path clip-path="url(#b)" fill="url(#a)" d="M0 0h9v9"/>`),
    )
    expect(limit(write(plain)).innerHTML).toContain(plain)
    // Both have to go in the very spelling in which the plain drawing stayed, so a spelling that
    // the search overlooks fails here.
    for (const data of [NESTED_PICTURE, DEEP_PICTURE])
      expect(limit(write(data)).innerHTML).toContain('about:invalid')
  },
)

test('removes pictures whose type the browser would have to normalise', () => {
  const drawing = btoa(NESTED.copies ?? '')
  // A type may hold one slash at most before the first comma. These have three or more, so they
  // are refused without a look at the data.
  for (const type of ['//image/svg+xml', '//image/./svg+xml', '//image/x,abc/../svg+xml'])
    expect(limit(`<img src="data:${type};base64,${drawing}">`).innerHTML, type).toContain('about:invalid')
})

test('a mask that copies another shape still works', () => {
  const drawing = draw(`
    <defs><path id="boat" d="M0 0h9v9"></path></defs><mask id="cut" fill="white"><use xlink:href="#boat"></use></mask>
    <g mask="url(#cut)"><rect width="24" height="24"></rect></g>`)
  // The copy has become a clone of the boat without its id. Had the use stayed, the whole mask
  // would have been removed. The style attribute comes from switching off clip paths, markers and
  // masks on the parts of a mask.
  expect(limit(drawing).querySelector('#cut')?.innerHTML).toMatch(/^<path d="M0 0h9v9" style=/)
})

test('logos, icons and charts stay whole', () => {
  const drawing = draw(`
    <defs><path id="wave" d="M0 0h9v9"></path><symbol id="boat"><path d="M0 0h9v9"></path></symbol></defs>
    <clipPath id="frame"><rect width="24" height="24"></rect></clipPath>
    <marker id="tip"><path d="M0 0L9 5L0 9z"></path></marker>
    <pattern id="small"><path d="M9 0H0V9"></path></pattern>
    <pattern id="grid"><rect fill="url(#small)"></rect><path d="M9 0H0V9"></path></pattern>
    <rect width="0"><animate attributeName="width" from="0" to="9"></animate></rect>
    <g clip-path="url(#frame)"><use href="#wave" fill="red"></use><path marker-end="url(#tip)" d="M0 0h9"></path></g>`)
  const icons = '<svg><use xlink:href="#boat"></use></svg>'.repeat(30)
  const count = (root: Element) =>
    ['use', 'clipPath > *', 'marker > *', 'pattern > *', '[id]', '[attributeName=width]'].map(
      part => root.querySelectorAll(part).length,
    )
  // Nothing is lost: 1 + 30 copies, 1 + 2 parts of patterns and six ids. The estimate is 48
  // elements times 32, times 2 for the largest part, times 8 for the two patterns, which is 24,576
  // and below the limit.
  expect(count(limit(drawing + icons))).toEqual([31, 1, 1, 3, 6, 1])
})
