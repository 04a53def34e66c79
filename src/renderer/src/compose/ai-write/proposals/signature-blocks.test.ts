/*
 * Checks how signatures are found in a body's source: first that cutting them out gives plain
 * pieces and signatures by turns, then that their marks decide which ones are removed.
 */
import { expect, test } from 'vitest'
import { activeSignatureMarkers, splitSignatureBlocks, stripMarkedSignatures } from './signature-blocks.ts'

/**
 * The attribute alone is not enough: the same element around 'PS' stays in a plain piece.
 */
const PROMO = '<div data-vdv-sig="1">Sent with Vedovud</div>'
const SIGNATURE = '<div id="vedovud-signature"><div>Ada</div></div>'
const BOTH = `<div id="vedovud-signature">Ada${PROMO}</div>`

test.for([
  ['only a signature', ['', SIGNATURE, '']],
  ['two of them', ['<p>Hi</p>', SIGNATURE, '', PROMO, '<p>PS</p>']],
  ['a wrapper that holds nothing else', ['<p>Hi</p>', `<div> &nbsp;<br>${SIGNATURE}</div>`, '']],
  ['a wrapper with words', [`<div>Hi${SIGNATURE}</div>`]],
  ['a wrapper with a picture', [`<div><img src="a.png">${SIGNATURE}</div>`]],
  ['words below the promotional line', ['', PROMO, '<div data-vdv-sig="1">PS</div>']],
  ['one in a quote and one below it', [`<div class="gmail_quote">${SIGNATURE}</div>`, PROMO, '']],
  ['one below the end of the text', [`<p>Hi</p><hr class="gmail_quote_separator">${SIGNATURE}`]],
] as const)('signatures are cut out: %s', ([, pieces]) => {
  const split = splitSignatureBlocks(pieces.join(''))
  expect(split.map(({ html }) => html)).toEqual(pieces)
  // Signatures stand at the odd indexes, so two adjacent ones need an empty piece between them,
  // and a row with a single piece expects no cut.
  expect(split.map(({ isSignature }) => isSignature)).toEqual(pieces.map((_, index) => index % 2 === 1))
})

test('a copy of a signature is recognised by its marks, and removed only when all of them are known', () => {
  expect([...activeSignatureMarkers(BOTH)]).toEqual(['id:vedovud-signature', 'data-vdv-sig:1'])
  const known = new Set(['id:vedovud-signature'])
  // The nested line gives BOTH a second mark that is not in the known set, so it stays, while
  // SIGNATURE has only the known one and goes.
  expect(stripMarkedSignatures(`<p>Hi</p>${BOTH}${SIGNATURE}!`, known)).toBe(`<p>Hi</p>${BOTH}!`)
  expect(stripMarkedSignatures(`${SIGNATURE}<p>Hi</p>${BOTH}`)).toBe('<p>Hi</p>')
})
