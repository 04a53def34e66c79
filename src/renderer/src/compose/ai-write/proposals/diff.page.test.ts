/*
 * Checks the fragment that buildAiWriteDiff makes from two HTML bodies. The first test has show
 * turn the marks into brackets, so that a case states its whole result as one string, and the
 * second reads the inline styles. Both hold the clock, since their results depend on a comparison
 * that runs to its end. The last test leaves the clock running, because there the time has to run
 * out.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { buildAiWriteDiff } from './diff.ts'

/** Holds the clock. A comparison ends early when it takes long, as the first one may on a busy machine. */
const holdClock = () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  // The real clock has to be back for the test that waits for a comparison to run out of time.
  onTestFinished(() => void vi.useRealTimers())
}

/** Shows removed text in [], new text in {}, and the rest of the HTML as it is. */
const show = (before: string, after: string, mode?: 'word' | 'paragraph'): string => {
  // Stays empty unless the comparison reports that it ended early, so a coarser result cannot pass
  // for the expected one.
  let simplified = ''
  const root = document.createElement('div')
  root.append(buildAiWriteDiff(before, after, document, () => (simplified = ' simplified'), mode))
  // The first style belongs to removed text and the second to new text.
  const own = ['color:var(--color-text-tertiary)', 'background-color:var(--color-ai-accent-soft)']
  // Outer marks come last, because their text is read from inside.
  for (const marked of [...root.querySelectorAll<HTMLElement>('[data-ai-write-change]')].toReversed()) {
    const isOld = marked.dataset.aiWriteChange === 'deleted'
    expect(marked.getAttribute('style')).toContain(own[isOld ? 0 : 1])
    // A mark on an element of its own shows the tag name, as in "p:Hello world", while a span
    // shows its content alone.
    const name = marked.localName === 'span' ? '' : `${marked.localName}:`
    // A string passed to replaceWith becomes a text node, so tags inside the mark are escaped when
    // the root is read, and the return line turns them back.
    marked.replaceWith(isOld ? `[${name}${marked.innerHTML}]` : `{${name}${marked.innerHTML}}`)
  }
  return root.innerHTML.replaceAll('&lt;', '<').replaceAll('&gt;', '>') + simplified
}

// For "a wor d" and "a word d" the first five characters agree, but they end within a word. In
// compareWords the common start therefore shrinks to "a", and "wor" and "word" are compared whole.
test.for<[name: string, before: string, after: string, shown: string, mode?: 'paragraph']>([
  ['nothing', '<p>a <b>b</b></p>\n', '<p>a <b>b</b></p>\n', '<p>a <b>b</b></p>\n'],
  ['a word', '<p>Hello world</p>', '<p>Hello there</p>', '<p>Hello [world]{there}</p>'],
  [
    'words among others that stay',
    '<p>a b c d e f</p>',
    '<p>a b x d y f</p>',
    '<p>a b [c]{x} d [e]{y} f</p>',
  ],
  ['a word that comes twice', 'we are here', 'we are are here', 'we are {are }here'],
  ['several words for one', 'Hi Ida', 'Good day to you Ida', '[Hi]{Good day to you} Ida'],
  ['the end of a word', 'a wor d', 'a word d', 'a [wor]{word} d'],
  ['a word of a script without blanks', '我们明天见', '我们今天见', '我们[明天]{今天}见'],
  [
    'a whole paragraph',
    '<p>Hello world</p>',
    '<p>Hello there</p>',
    '[p:Hello world]{p:Hello there}',
    'paragraph',
  ],
  [
    'only the innermost paragraph',
    '<div><p>a b</p><p>c</p></div>',
    '<div><p>a d</p><p>c</p></div>',
    '<div>[p:a b]{p:a d}<p>c</p></div>',
    'paragraph',
  ],
  [
    'a paragraph that went, and a word of the next',
    '<p>The first one goes.</p>\n<p>We meet on Monday at ten.</p>\n<p>Bye</p>',
    '<p>We meet on Friday at ten.</p>\n<p>Bye</p>',
    '[p:The first one goes.][\n]<p>We meet on [Monday]{Friday} at ten.</p>\n<p>Bye</p>',
  ],
  ['an empty line that a text takes', '<div><br></div><p>a</p>', '<p>b c</p><p>a</p>', '{p:b c}<p>a</p>'],
  ['an empty line that only goes', '<p>a</p><p><br></p>', '<p>a</p>', '<p>a</p>[p:<br>]'],
  ['other attributes', '<p style="color: red">a</p>', '<p style="color: blue">a</p>', '[p:a]{p:a}'],
  [
    'a link that search engines shall not follow',
    '<a href="https://x.example" rel="noopener">a b</a>',
    '<a href="https://x.example" rel="nofollow noopener">a c</a>',
    '<a href="https://x.example" rel="nofollow noopener">a [b]{c}</a>',
  ],
  [
    'a paragraph that the panel divides',
    '<p data-ai-edit-split-before="true">a b</p>',
    '<p data-ai-edit-split-after="true">a c</p>',
    '<p>a [b]{c}</p>',
  ],
  [
    'a form whose fields are named like members of an element',
    '<form><input name="cloneNode"><input name="append"><input name="isEqualNode"><i>a</i></form>',
    '<form><input name="cloneNode"><input name="append"><input name="isEqualNode"><i>b</i></form>',
    '<form><input name="cloneNode"><input name="append"><input name="isEqualNode"><i>[a]{b}</i></form>',
  ],
])('what changes: %s', ([, before, after, shown, mode]) => {
  holdClock()
  expect(show(before, after, mode)).toBe(shown)
})

test('a mark keeps the style of its paragraph, and a new word stands apart from the old one', () => {
  holdClock()
  const root = document.createElement('div')
  root.append(buildAiWriteDiff('<p style="color: red">a</p>b c', '<hr>b d', document))
  const styles = [...root.querySelectorAll('[data-ai-write-change]')].map(marked =>
    marked.getAttribute('style'),
  )
  // The marks come in document order: the removed paragraph, the new rule, the removed "c" and the
  // new "d". The paragraph's own colour comes first, so the later declaration wins. The leading
  // semicolon closes an existing style and does no harm where there is none. The margin keeps "c"
  // apart from the "d" behind it.
  expect(styles).toEqual([
    expect.stringMatching(/^color: red;color:var\(--color-text-tertiary\);.*error\);$/),
    ';background-color:var(--color-ai-accent-soft);',
    expect.stringMatching(/line-through.*;margin-inline-end:0\.3em;$/),
    ';background-color:var(--color-ai-accent-soft);',
  ])
})

test.for<[name: string, build: (words: readonly string[]) => string]>([
  ['words', words => words.join(' ')],
  ['paragraphs', words => words.map(word => `<p>${word}</p>`).join('')],
])('a comparison of too many %s ends early, reports that and loses nothing', ([, build]) => {
  // The same words in another order are so similar that nothing can be left out beforehand.
  const words = Array.from({ length: 40_000 }, (_, index) => `w${(index * 7919) % 40_009}`)
  // The factor 7919 and the modulus 40,009 share no divisor, so the 40,000 words all differ.
  // Reversing them swaps the order of every pair, so no two words can both be kept.
  const [before, after] = [build(words), build(words.toReversed())]
  let isSimplified = false
  const diff = buildAiWriteDiff(before, after, document, () => (isSimplified = true))
  expect(isSimplified).toBe(true)
  // Without the insertions the result has to read as the old text, and without the deletions as
  // the new one.
  for (const [otherChange, html] of [
    ['inserted', before],
    ['deleted', after],
  ] as const) {
    // Works on a copy, because the second round needs the marks that the first one removes.
    const shown = diff.cloneNode(true) as DocumentFragment
    for (const node of shown.querySelectorAll(`[data-ai-write-change="${otherChange}"]`)) node.remove()
    // The text content has no tags, so the paragraph tags are taken out of the source before the
    // two are compared.
    expect(shown.textContent).toBe(html.replace(/<\/?p>/g, ''))
  }
})
