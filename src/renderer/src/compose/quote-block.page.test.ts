/*
 * Checks the quote that goes below an answer or a forward, in a real page where styles and layout
 * count. A test builds HTML from a message of which only some fields are given. It then either
 * parses that HTML inert and compares its parts, or puts it into the document and measures it.
 * Nodes put into the document are removed when their test ends, so that no test measures the
 * layout of another. The last test sends one body through signing, saving and the wire form, and
 * watches what the page requests.
 */
import { expect, onTestFinished, test } from 'vitest'
import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { listNodes } from '#renderer/core/html/dom-access.ts'
import { linkQuotedAttachments } from '#renderer/mail/reader/body/quoted-attachment-links.ts'
import { SUPPORTED_LOCALES } from '#shared/locales/registry.ts'
import type { EmailAttachment } from '#shared/types/email.ts'
import { speak } from '#tests/support/page/speak.ts'
import { sanitizePastedColors } from './body/color-scrub.ts'
import { EMPTY_LINE } from './body/empty-lines.ts'
import { wrapBodyFontFamily } from './editor/fonts.ts'
import { serialiseInlineImagesForWire } from './pictures/image-wire-form.ts'
import {
  buildForwardHtml,
  buildQuoteBlock,
  buildReplyHtml,
  buildSimpleQuoteBlock,
  containsReferenceQuote,
  type QuotedMessage,
} from './quote-block.ts'
import {
  injectSignatureForMode,
  manualReplaceSignature,
  wrapSignature,
} from './signatures/signature-placement.ts'
import { templateBodyFromComposerHtml } from './templates/template-html.ts'

/**
 * `fields` comes last, so a test can replace any default. The id is the file name, so two files
 * with the same name share it.
 */
const file = (filename: string, fields: Partial<EmailAttachment> = {}): EmailAttachment => ({
  id: filename,
  filename,
  mimeType: 'application/octet-stream',
  size: 10,
  contentId: null,
  isInlineFromApi: false,
  ...fields,
})

const readQuote = (html: string) => {
  // Three parts of our container carry this class: an empty one, the header and the body, in this
  // order. The first is skipped.
  const [, header, body] = parseCanonicalInert(html).querySelectorAll('.vedovud-reference-message')
  return {
    rows: [...(header?.querySelectorAll('div') ?? [])].map(row => row.textContent),
    chips: [...(header?.querySelectorAll('span[style]') ?? [])].map(chip => chip.textContent),
    body: body?.innerHTML,
  }
}

// If the address took the direction of the page, its closing bracket would be drawn on the left of
// the last letter. So the test compares where the two characters stand.
test('an address in the header keeps its order also where people write from right to left', () => {
  const page = document.createElement('div')
  onTestFinished(() => page.remove())
  page.dir = 'rtl'
  page.innerHTML = buildReplyHtml({ from: 'Ada <ada@mail.test>' })
  document.body.append(page)
  const text = listNodes(page, NodeFilter.SHOW_TEXT).find(({ textContent }) => textContent?.includes('Ada'))
  if (!text) throw new Error('The header does not name the sender')
  // Measures one character. The last occurrence is taken because `t` also stands earlier in
  // `mail.test`, and the one that counts is next to the bracket.
  const leftOf = (character: string) => {
    const range = new Range()
    const start = text.textContent?.lastIndexOf(character) ?? 0
    range.setStart(text, start)
    range.setEnd(text, start + 1)
    return range.getBoundingClientRect().left
  }
  expect(leftOf('>')).toBeGreaterThan(leftOf('t'))
})

// In both cases the page runs against the quoted text, so a direction that was merely inherited
// would fail.
test.each([
  ['rtl', 'Agreed.', 'ltr'],
  ['ltr', 'موافق.', 'rtl'],
])('in a page that runs %s, the quoted text "%s" runs %s', (dir, text, expected) => {
  const page = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => page.remove())
  page.dir = dir
  page.innerHTML = buildReplyHtml({ htmlBody: `<p>${text}</p>` })
  expect(getComputedStyle(page.querySelector('p') as Element).direction).toBe(expected)
  // The labels are words of the UI, also below a Hebrew answer.
  expect(getComputedStyle(page.querySelector('b') as Element).direction).toBe('ltr')
})

// Digits have no direction of their own, so the search has to pass all 2000 cells until the word
// behind the table decides. The header has a `dir` too, but no table, which is why the selector
// asks for one.
test('a long table of numbers is looked through once for the direction of its quote', () => {
  const numbers = `<table>${'<tr><td>12.50</td></tr>'.repeat(2000)}</table>`
  const directionOf = (word: string) =>
    parseCanonicalInert(buildReplyHtml({ htmlBody: numbers + word })).querySelector('[dir]:has(table)')
  expect(directionOf('Total')).toHaveProperty('dir', 'ltr')
  expect(directionOf('סך הכל')).toHaveProperty('dir', 'rtl')
})

// The six files give three chips. `logo.png` is shown in the body, although `cid:Logo` and
// `<logo>` differ in case and brackets. `plan.PDF` counts as the same file as `Plan.pdf`, while
// `plan.pdf` with 11 bytes is another one. A file without a name gets no chip.
test('the header names what the message has, as text', () => {
  const [markup, longWord] = ['<img src=x onerror=alert(1)>', 'w'.repeat(10_000)]
  const html = buildReplyHtml({
    from: `${markup} <ben@mail.test>`,
    date: '2026-03-12T10:24:00',
    to: ['Ada\r\nL. <ada@mail.test>', 'cy@mail.test'],
    cc: [longWord],
    subject: 'R&D <b>',
    htmlBody: '<img src="cid:Logo">',
    attachments: [
      file('logo.png', { contentId: '<logo>' }),
      file('Plan.pdf', { contentId: 'not-cited' }),
      file('plan.PDF'),
      file('plan.pdf', { size: 11 }),
      file(markup),
      file(''),
    ],
  })
  // The line break inside the first recipient's name has become one blank. The pattern for the
  // date leaves open what the locale puts between day and time.
  expect(readQuote(html)).toMatchObject({
    rows: [
      `From: ${markup} <ben@mail.test>`,
      expect.stringMatching(/^Sent: March 12, 2026.*10:24/),
      'To: Ada L. <ada@mail.test>; cy@mail.test',
      `Cc: ${longWord}`,
      'Subject: R&D <b>',
      expect.stringMatching(/^Attachments: /),
    ],
    chips: ['Plan.pdf', 'plan.pdf', markup],
  })
  // Cc and Attachments have no substitute text, so their rows are missing when they are empty. A
  // date that cannot be parsed and a subject of blanks count as absent.
  expect(readQuote(buildReplyHtml({ date: 'soon', subject: ' ' })).rows).toEqual([
    'From: Unknown',
    'Sent: Unknown date',
    'To: Unknown',
    'Subject: (No subject)',
  ])
})

test.for(SUPPORTED_LOCALES)('the reader finds the files of a header written in %s', async locale => {
  await speak(locale)
  const attachments = [file('plan.pdf'), file('loads.xlsx')]
  const candidates = attachments.map(attachment => ({ messageId: 'first', attachment }))
  const html = buildReplyHtml({ attachments })
  expect(linkQuotedAttachments(html, candidates, 'reply').links).toEqual(candidates)
  // Proves that the language did change. Otherwise every round could pass with the English label.
  expect(html.includes('Attachments')).toBe(locale === 'en-US')
})

// Each case is a message, its body in a reply and, only where it differs, its body in a forward.
// HTML goes before text, and text before the snippet. HTML without real tags, such as addresses in
// angle brackets, is treated as text. Blanks must survive in plain text: the tab before `b`
// becomes three `&nbsp;` and a blank, which is four columns, and the two blanks before `c` become
// `&nbsp;` and a blank.
test.for<[QuotedMessage, string, string?]>([
  [
    { htmlBody: '<p onclick="x()">One\ntwo</p><script>x()</script></div>', textBody: 'No' },
    '<p>One<br>two</p>',
  ],
  [
    { htmlBody: '<html><head><meta name=Generator content="Writer 15"></head><body><p>One\r\ntwo</p>' },
    '<p>One two</p>',
  ],
  [{ htmlBody: '<p>One\n  two</p>', textBody: 'One two' }, '<p>One two</p>'],
  // Light letters need the dark background of their mail.
  [
    { htmlBody: '<html><body bgcolor="111111" text="white"><p style="color:#fff">One</p></body></html>' },
    '<div style="background-color: rgb(17, 17, 17); color: white;"><p style="color:#fff">One</p></div>',
  ],
  [
    {
      htmlBody:
        '<html><head><style>html, body { color: white }</style></head><body bgcolor="#111111"><p>One</p></body></html>',
    },
    '<style>.vedovud-reference-message html, .vedovud-reference-message body { color: white; }</style><div style="background-color: rgb(17, 17, 17); color: white;"><p>One</p></div>',
  ],
  [
    {
      htmlBody:
        '<html><head><style>body { background: #111 } p { color: white }</style></head><body><p>One</p></body></html>',
    },
    '<style>.vedovud-reference-message body { background: rgb(17, 17, 17); }\n.vedovud-reference-message p { color: white; }</style><div style="background-color: rgb(17, 17, 17);"><p>One</p></div>',
  ],
  // Some recipients lose the style sheet, and with it the one thing that keeps these lines together.
  [
    {
      htmlBody:
        '<html><head><style>p.Word, li.Word { margin: 0cm }</style></head><body><p class="Word">One</p><p class="Word" style="margin: 1px">Two</p>',
    },
    '<style>.vedovud-reference-message p.Word, .vedovud-reference-message li.Word { margin: 0cm; }</style><p class="Word" style="margin-top: 0cm; margin-bottom: 0cm;">One</p><p class="Word" style="margin: 1px">Two</p>',
  ],
  [
    {
      htmlBody:
        '<html><head><style>p { margin: 0px } .text p { margin-bottom: 9px }</style></head><body><div class="text"><p>One</p></div><p style="mso-list: l0">Two</p>',
    },
    '<style>.vedovud-reference-message p { margin: 0px; }\n.vedovud-reference-message .text p { margin-bottom: 9px; }</style><div class="text"><p>One</p></div><p style="margin-top: 0px; margin-bottom: 0px; mso-list: l0">Two</p>',
  ],
  [{ htmlBody: '<html dir="RTL"><body><p>Vedovud שלום</p>' }, '<div dir="rtl"><p>Vedovud שלום</p></div>'],
  [{ htmlBody: '<html><body style="background: #f4f4f4"><p>One</p></body></html>' }, '<p>One</p>'],
  [{ textBody: 'a < b\r\nc', snippet: 'No' }, 'a &lt; b<br>c'],
  [{ textBody: 'if a:\n\tb  c\n d' }, 'if a:<br>&nbsp;&nbsp;&nbsp; b&nbsp; c<br>&nbsp;d'],
  [{ snippet: '<i>' }, '&lt;i&gt;'],
  [
    { htmlBody: 'Ann <ann@x.example>\n<https://x.example/a>' },
    'Ann &lt;ann@x.example&gt;<br>&lt;https://x.example/a&gt;',
  ],
  [
    { htmlBody: '<br><p class="a"></p><div><br></div>Hi<br>' },
    '<br><p class="a"></p><div><br></div>Hi<br>',
    'Hi<br>',
  ],
])(
  'the quoted body is safe and keeps its lines; a forward loses the leading ones: %#',
  ([message, inReply, inForward]) => {
    expect(readQuote(buildReplyHtml(message)).body).toBe(inReply)
    expect(readQuote(buildForwardHtml(message)).body).toBe(inForward ?? inReply)
  },
)

test("a message's style sheets colour its quote and nothing else", () => {
  // One style sheet is in the head and one at the end of the body, because both have to be
  // confined to the quote.
  const htmlBody =
    '<html><head><style>p { color: red }</style></head><body><p>Theirs</p><style>p { width: 7px }</style></body></html>'
  const editor = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => editor.remove())
  editor.innerHTML = `<p>Mine</p>${buildQuoteBlock({ htmlBody }, 'reply')}`
  const styles = [...editor.querySelectorAll('p')].map(paragraph => getComputedStyle(paragraph))
  // The first pair is the user's own paragraph, the second the quoted one.
  expect(styles.map(({ color, width }) => [color === 'rgb(255, 0, 0)', width === '7px'])).toEqual([
    [false, false],
    [true, true],
  ])
})

test('a quoted mail leaves the answer above it in sight', () => {
  // Three ways to get on top of the answer: fixed to the window, positioned absolutely, and pulled
  // up by a negative margin.
  const htmlBody =
    '<b style="position: fixed; inset: 0">1</b><b style="position: absolute; inset: 0">2</b><p style="margin-top: -999px">3'
  const letter = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => letter.remove())
  letter.innerHTML = `<p>Yes</p>${buildQuoteBlock({ htmlBody }, 'reply')}`
  const { left, top } = letter.querySelector('p')?.getBoundingClientRect() ?? new DOMRect()
  // The hit test returns the topmost element at a point just inside the answer, so anything lying
  // over it would be found instead.
  expect(document.elementFromPoint(left + 5, top + 5)?.textContent).toBe('Yes')
})

test('the end of a wide quote can be scrolled to', () => {
  const letter = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => letter.remove())
  letter.style.cssText = 'inline-size: 300px; overflow: auto'
  letter.innerHTML = buildQuoteBlock({ htmlBody: '<table width="900"><tr><td>1</table>' }, 'reply')
  // If the container cut off its width, the letter would report about its own 300 pixels and
  // nobody could reach the rest.
  expect(letter.scrollWidth).toBeGreaterThanOrEqual(900)
})

// A foreign quote beside ours does no harm, but ours does not count inside one or behind the
// divider of one. The last case has the id only as text, without an element.
test('our quote counts unless it is quoted itself', () => {
  const quote = buildSimpleQuoteBlock('<div>Lunch</div>')
  expect(quote.startsWith(EMPTY_LINE)).toBe(true)
  const cases = {
    [quote]: true,
    [`<hr class="gmail_quote_separator">${quote}`]: true,
    [`<div class="gmail_quote">Pasted</div>${quote}`]: true,
    [`<div class="gmail_quote">${quote}</div>`]: false,
    [`<hr data-marker="__DIVIDER__">${quote}`]: false,
    'id="vedovud-reference-message-container"': false,
  }
  // Keys and values of an object come in the same order, so each answer meets its own expectation.
  expect(Object.keys(cases).map(containsReferenceQuote)).toEqual(Object.values(cases))
})

test('quoting, signing and saving a newsletter load none of its pictures', async () => {
  const address = (name: string) => `${location.origin}/tracker/${name}.png`
  // The browser lists a resource here once it has tried to load it.
  const requested = () =>
    performance
      .getEntriesByType('resource')
      .map(({ name }) => name)
      .filter(name => name.includes('/tracker/'))
  performance.clearResourceTimings()
  const htmlBody = `<div>\n<img src="${address('pixel')}"><video poster="${address('poster')}"></video></div>`
  const signature = wrapSignature(`<img src="${address('logo')}">`)
  const signed = injectSignatureForMode('reply', buildReplyHtml({ htmlBody }), signature)
  const body = manualReplaceSignature('draft', signed, signature)
  // The result is dropped: this step and the next run only for the requests that they might cause.
  sanitizePastedColors(parseCanonicalInert(body))
  templateBodyFromComposerHtml(body)
  // Wrapped twice, so that a body which already has its font is covered as well.
  const wire = wrapBodyFontFamily(wrapBodyFontFamily(serialiseInlineImagesForWire(body)))
  // The picture must still be in the mail. Otherwise the test would pass because the picture had
  // been thrown away.
  expect(wire).toContain(address('pixel'))

  // A picture that is really loaded, as a control. It shows that requests do get recorded, and
  // waiting for it gives earlier ones time to appear. After that it must be the only one.
  new Image().src = address('control')
  await expect.poll(requested).toContain(address('control'))
  expect(requested()).toEqual([address('control')])
})
