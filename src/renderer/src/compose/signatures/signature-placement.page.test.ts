/*
 * Checks where the signature and the promotional line land in a body, and that they can be taken
 * out again, by comparing whole HTML strings. Bodies are built from a text, the user's own blocks
 * and a quote that carries older blocks of the same kinds, so a test fails if a quoted block is
 * counted, moved or removed. The later tests cover the gap at the end of a body, lines typed into
 * the signature's block, reopened drafts, empty messages and unwanted HTML.
 */
import { expect, test } from 'vitest'
import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { EMPTY_LINE, trimTrailingEmptyLines } from '../body/empty-lines.ts'
import { classifyQuoteBoundary } from '../body/quote-boundary.ts'
import {
  bodyAlreadyHasSignature,
  injectPromoSignatureForMode,
  injectSignatureForMode,
  manualReplaceSignature,
  releaseWrittenLines,
  stripPromoSignature,
  stripSignature,
  wrapSignature,
} from './signature-placement.ts'

const TEXT = '<div>Hello</div>'
const SIGNED = wrapSignature('Ada')
/**
 * An HTML parser drops one newline right after `<pre>`. A body that is parsed and written several
 * times could lose one on each pass, which the exact comparisons with PICKED would show.
 */
const PICKED = wrapSignature('<pre>\n\nA. L.</pre>')
const PROMO = '<div data-vdv-sig="1">Sent with Vedovud</div>'
/**
 * Holds all three forms that the markers look for: the id, the older class and the promotional
 * attribute.
 */
const EARLIER = `${wrapSignature('Ben')}<div class="email-signature">B.</div>${PROMO}`
const OWN_QUOTE = `<div id="vedovud-reference-message-container">${EARLIER}</div>`

/**
 * The order matters: each block is inserted directly before the quote, so the one added last
 * stands below the other.
 */
const sign = (mode: Parameters<typeof injectSignatureForMode>[0], body: string) =>
  injectPromoSignatureForMode(mode, injectSignatureForMode(mode, body, SIGNED), PROMO)

test.for([
  [OWN_QUOTE, 'own_top'],
  [`<div id="mail-editor-reference-message-container">${EARLIER}</div>`, 'own_top'],
  [`<hr class="gmail_quote_separator">${EARLIER}`, 'own_top'],
  [`<div id="divRplyFwdMsg">From: Ben</div>${EARLIER}`, 'foreign_separator'],
  [`<div id="appendonsend"></div>${EARLIER}`, 'foreign_separator'],
  [`<hr data-marker="__DIVIDER__">${EARLIER}`, 'foreign_separator'],
  ...['gmail_quote', 'gmail_quote_container', 'quoted-content', 'yahoo_quoted', 'protonmail_quote'].map(
    name => [`<div class="${name}">${EARLIER}</div>`, 'foreign_container'],
  ),
  [`<blockquote type="cite">${OWN_QUOTE}</blockquote>`, 'foreign_container'],
  [`<blockquote type="cite">Pasted</blockquote>${OWN_QUOTE}`, 'foreign_container'],
  [
    `<form class="gmail_quote"><input name="before"><input name="matches">${EARLIER}</form>`,
    'foreign_container',
  ],
])(
  'signature and promotional line go above the quote once, and those inside it stay: %#',
  ([quote, kind]) => {
    // Text and quote share a wrapper, so a block that is put at the end of the body instead of
    // before the quote lands outside it and fails the comparison.
    const body = `<div>${TEXT}${quote}</div>`
    expect(classifyQuoteBoundary(body)).toBe(kind)
    // If quoted signatures counted here, injection would return the body unchanged and the reply
    // would stay unsigned.
    expect(bodyAlreadyHasSignature(body)).toBe(false)
    for (const mode of ['reply', 'replyAll', 'forward'] as const) {
      const signed = sign(mode, body)
      expect(signed).toBe(`<div>${TEXT}${SIGNED}${PROMO}${quote}</div>`)
      expect(sign(mode, signed)).toBe(signed)
      expect(stripSignature(stripPromoSignature(signed))).toBe(body)
    }
    // For a draft the mode comes from the body: the quote makes it a reply. Treated as new, a body
    // with a foreign container would be signed at its end.
    const replaced = manualReplaceSignature('draft', stripPromoSignature(sign('reply', body)), PICKED)
    expect(replaced).toBe(`<div>${TEXT}${PICKED}${quote}</div>`)
    expect(manualReplaceSignature('draft', replaced, PICKED)).toBe(replaced)
    // A new message may be signed above the quote or at the end, depending on its kind. Either way
    // the second pass must find the first blocks.
    expect(sign('new', sign('new', body))).toBe(sign('new', body))
  },
)

// The third column is the gap that gets added. It is added whole or not at all: a reply needs two
// empty lines, so one that ends in a single line still gets two more, three in all.
test.for([
  ['new', '', EMPTY_LINE],
  ['new', TEXT, EMPTY_LINE],
  ['new', `${TEXT}<div> <br> </div> `, ''],
  ['new', `${EMPTY_LINE}Text`, EMPTY_LINE],
  ['new', '<blockquote type="cite">Pasted</blockquote>', EMPTY_LINE],
  ['reply', TEXT + EMPTY_LINE, EMPTY_LINE.repeat(2)],
  ['reply', TEXT + EMPTY_LINE.repeat(2), ''],
] as const)(
  'at the end of a body the missing empty lines are added above the signature: %s %s',
  ([mode, body, gap]) => {
    expect(sign(mode, body)).toBe(body + gap + SIGNED + PROMO)
  },
)

test.for([
  ['<div>Ada</div>', '<div>Ada</div><div>PS</div>', 'PS'],
  ['<div dir="ltr"><p>Ada</p></div>', '<div dir="ltr"><p>Ada</p><p>PS</p></div>', 'PS'],
  // A signature that was changed inside is replaced as a whole.
  ['<div>Ada</div>', '<div>Ada L.</div>', ''],
] as const)('what was written below the signature %s is no part of it', ([signature, written, kept]) => {
  // Lines are joined without whitespace and compared with the known signature. `Ada` matches the
  // first line, so `PS` moves out and survives the removal; `AdaL.` matches nothing, so the block
  // stays whole and goes.
  const released = releaseWrittenLines(TEXT + wrapSignature(written), [signature])
  expect(parseCanonicalInert(stripSignature(released)).textContent).toBe(`Hello${kept}`)
})

test('a reopened draft is signed only by hand', () => {
  expect(sign('draft', TEXT)).toBe(TEXT)
  const earlier = `${TEXT}<div class="email-signature">A.</div>`
  // The old class is recognised and removed first. Without a quote the draft then counts as new,
  // hence one empty line.
  expect(manualReplaceSignature('draft', earlier, SIGNED)).toBe(TEXT + EMPTY_LINE + SIGNED)
  expect(manualReplaceSignature('draft', earlier, '')).toBe(TEXT)
})

test('the promotional line leaves an empty message a line to write in, and takes no picture away', () => {
  const promote = (body: string) => injectPromoSignatureForMode('new', body, PROMO)
  // An empty paragraph is replaced by the empty line, not kept beside it, so all three bodies give
  // the same result.
  expect(['', '<p><br></p>', EMPTY_LINE].map(promote)).toEqual(Array(3).fill(EMPTY_LINE + PROMO))
  for (const body of ['<img alt="">', '<div id="vedovud-signature"><b></b></div>'])
    expect(promote(body)).toBe(body + PROMO)
})

test("a signature's HTML neither runs nor leaves its block", () => {
  const block = wrapSignature('<b onclick="alert(1)">Ada</b></div><script>alert(1)</script>Lovelace<div>')
  expect(block).not.toContain('alert')
  // Had the stray closing tag ended the block early, `Lovelace` would be left in front of the
  // text.
  expect(stripSignature(block + TEXT)).toBe(TEXT)
  expect(wrapSignature(' ')).toBe('')
})

test('only empty lines at the very end are trimmed', () => {
  const kept = `${EMPTY_LINE}<div><br><br></div>`
  expect(trimTrailingEmptyLines(`${kept}<div></div> ${EMPTY_LINE}\n`)).toBe(kept)
  // Upper case and the missing end tag show that a body with nothing to trim is not parsed and
  // rewritten.
  expect(trimTrailingEmptyLines('<P>As written')).toBe('<P>As written')
})
