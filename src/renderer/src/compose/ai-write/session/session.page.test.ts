/*
 * Runs the assistant's session against real editors in a browser page, and compares the editor's
 * HTML before, during and after an answer. `openEditor` turns bars in the HTML into a caret or
 * selection and prepares a session, and `propose` streams one whole answer into an open session
 * and settles it. The tests then end the session by accept, discard, close or bail, and check that
 * the message is restored or changed exactly as expected. Several tests put a second session on
 * the same editor, or a second editor on the same page, to show that they do not disturb each
 * other.
 */
import { expect, onTestFinished, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { effectScope, shallowRef } from 'vue'
import { listNodes } from '#renderer/core/html/dom-access.ts'
import { snapshotContext } from '#renderer/core/keymap/contexts.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { serializeEditorRange } from '../../editor/editor-ranges.ts'
import { useAiWriteSession } from './session.ts'
import type { AiWriteSession } from './session-state.ts'

const UNDO = '{Control>}z{/Control}'

/** The bar in the HTML is the caret; two bars hold a selection. */
const openEditor = (html: string) => {
  openPageBridge({})
  const editor = document.body.appendChild(document.createElement('div'))
  editor.contentEditable = 'true'
  editor.innerHTML = html
  const range = document.createRange()
  // Text nodes and offsets where the bars stood, in document order.
  const places: [Text, number][] = []
  const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    // A bar is deleted before the next search, so the offsets fit the text without bars: "Hello
    // |big| world" gives 6 and 9.
    for (let at = text.data.indexOf('|'); at >= 0; at = text.data.indexOf('|')) {
      text.deleteData(at, 1)
      places.push([text, at])
    }
  }
  // With one bar, `end` falls back to `start` and the range is a caret. With none, nothing is
  // focused, and the session opens without a saved range.
  const [start, end = start] = places
  if (start && end) {
    range.setStart(...start)
    range.setEnd(...end)
    editor.focus()
    getSelection()?.removeAllRanges()
    getSelection()?.addRange(range)
  }
  // Sessions are created in this scope, outside a component, so that their effects stop when the
  // test finishes.
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    editor.remove()
  })
  const startSession = (onBail?: () => void): AiWriteSession =>
    scope.run(() => useAiWriteSession(shallowRef(editor), onBail)) as AiWriteSession
  const session = startSession()
  // The range is cloned, so a test may move `range` while a session is open. A later call reads it
  // again, and works out anew whether it is a selection.
  const openSession = () =>
    session.open({
      trigger: 'toolbar',
      savedRange: start ? range.cloneRange() : null,
      hasSelection: !range.collapsed,
    })
  return { editor, session, startSession, openSession, range }
}

/**
 * The stream is returned so that a test can write to it again, even after another stream has
 * replaced it.
 */
const propose = (session: AiWriteSession, html: string, isInline: boolean) => {
  const stream = session.beginStreaming({
    isInline,
    isReplacementMode: session.hasTextSelection,
    selectedRangeForStrikethrough: session.savedRange,
  })
  if (!stream) throw new Error('Nothing streams')
  stream.appendChunk(html)
  session.settleStreaming(null)
  return stream
}

const NEW = '<p>New</p>'
const [BLOCK, INLINE] = [false, true]

// The last column is the body after an accept. A caret in a plain paragraph divides it, and a half
// left without text is gone afterwards, as in the first row. Blocks in lists and table cells are
// not divided, so there even a block answer ends up within the line: "a|b" becomes "aNewb".
test.for([
  [
    'start of a paragraph',
    '<p style="margin:0" class="a">|Hello world</p>',
    BLOCK,
    `${NEW}<p style="margin:0" class="a">Hello world</p>`,
  ],
  [
    'middle of a paragraph',
    '<p class="a">Hello |world</p>',
    BLOCK,
    `<p class="a">Hello </p>${NEW}<p class="a">world</p>`,
  ],
  ['inside a line', '<p>Hello |world</p>', INLINE, '<p>Hello Newworld</p>'],
  ['end of a paragraph', '<p>Hello|</p><p>world</p>', BLOCK, `<p>Hello</p>${NEW}<p>world</p>`],
  ['bold text', '<p>a <b>Hel|lo</b> b</p>', BLOCK, `<p>a <b>Hel</b></p>${NEW}<p><b>lo</b> b</p>`],
  ['start of bold text', '<p>a <b>|Hello</b></p>', BLOCK, `<p>a </p>${NEW}<p><b>Hello</b></p>`],
  ['end of a link', '<p><a href="#">a|</a> b</p>', INLINE, '<p><a href="#">a</a>New b</p>'],
  ['between two bold words', '<p><b>a</b>|<b>b</b></p>', BLOCK, `<p><b>a</b></p>${NEW}<p><b>b</b></p>`],
  ['bold line of no block', '<b>Hel|lo</b>', INLINE, '<b>HelNewlo</b>'],
  ['list item', '<ul><li>a|b</li><li>c</li></ul>', INLINE, '<ul><li>aNewb</li><li>c</li></ul>'],
  ['paragraph in a list item', '<ul><li><p>a|b</p></li></ul>', BLOCK, '<ul><li><p>aNewb</p></li></ul>'],
  [
    'table cell',
    '<table><tbody><tr><td>a|b</td><td>c</td></tr></tbody></table>',
    INLINE,
    '<table><tbody><tr><td>aNewb</td><td>c</td></tr></tbody></table>',
  ],
  ['empty line', '<p>a</p><p>|<br></p><p>b</p>', BLOCK, `<p>a</p>${NEW}<p>b</p>`],
  ['empty list item', '<ul><li>|<br></li></ul>', BLOCK, `<ul><li>${NEW}</li></ul>`],
  ['empty body', '', BLOCK, NEW],
  ['selected word', '<p>Hello |big| world</p>', INLINE, '<p>Hello New world</p>'],
  ['selected word, for several lines', '<p>Hello |big| world</p>', BLOCK, '<p>Hello New world</p>'],
  ['selected part of bold text', '<p><b>a|b</b>c|d</p>', INLINE, '<p><b>a</b>Newd</p>'],
  ['selected paragraph', '<p>a</p><p class="b"><i>|b|</i></p><p>c</p>', BLOCK, `<p>a</p>${NEW}<p>c</p>`],
  ['selection over two paragraphs', '<p>One t|wo</p><p>thr|ee</p>', BLOCK, `<p>One t</p>${NEW}<p>ee</p>`],
  ['two selected paragraphs', '<p>|One</p><p>two|</p>x', BLOCK, `${NEW}x`],
  ['selected list', '<ul><li>|a</li><li>b|</li></ul><p>c</p>', BLOCK, `${NEW}<p>c</p>`],
  ['selected items', '<ul><li>a</li><li>|b</li><li>c|</li></ul>', BLOCK, `<ul><li>a</li>${NEW}</ul>`],
] as const)(
  'an answer stays where it showed, and a discard leaves no trace: %s',
  ([, html, isInline, accepted]) => {
    const { editor, session, openSession, startSession } = openEditor(html)
    const original = editor.innerHTML
    openSession()
    // The array is evaluated from left to right: the body is read with the panel still in place,
    // then the session closes, then the bare HTML is read.
    expect([session.serializeBody(), session.commit('close').metadata, editor.innerHTML]).toEqual([
      original,
      null,
      original,
    ])

    openSession()
    propose(session, NEW, isInline)
    expect(session.serializeBody()).toBe(original)
    // The HTML with the panel and the answer in it, which is what a parked session leaves behind.
    const shown = editor.innerHTML
    session.commit('discard')
    expect(editor.innerHTML).toBe(original)

    // The editor is rebuilt from its HTML, as after a look at another message.
    editor.innerHTML = shown
    // The ids are read from the parked HTML. Both flags are false even for rows that are inline or
    // replace a selection, so the expected result must not depend on them.
    const preview = {
      generatedContainerId: editor.querySelector('[id^=ai-generated]')?.id ?? '',
      originalContainerId: editor.querySelector('[id^=ai-original]')?.id ?? null,
      isReplacementMode: false,
      isInline: false,
      metadata: null,
    }
    const parked = {
      kind: 'settled',
      hasSelection: false,
      initialMode: 'ai_write',
      selection: null,
      preview,
    } as const
    // A commit changes the editor, so both intents start from the parked HTML with a new session.
    for (const [intent, expected] of [
      ['discard', original],
      ['accept', accepted],
    ] as const) {
      editor.innerHTML = shown
      const restored = startSession()
      expect(restored.adopt(parked)).toBe(true)
      expect(restored.serializeBody()).toBe(original)
      restored.commit(intent)
      expect(editor.innerHTML).toBe(expected)
    }

    // The other way to accept, in two steps and without parking, must lead to the same HTML.
    editor.innerHTML = original
    const again = openEditor(html)
    again.openSession()
    propose(again.session, NEW, isInline)
    again.session.acceptPreview()
    again.session.commit('close')
    expect(again.editor.innerHTML).toBe(accepted)
  },
)

const BODIES = [
  'Plain <b>bold <i>both</i></b> text',
  '<p>Hello <b>Ada</b>,</p><p><br></p><p>how <a href="#">are <i>you</i></a> <u>all</u>?</p>',
  '<div>one<br>two <b>three</b><br><br>four</div><div><div>five</div>six</div>',
  '<ul><li>One</li><li>Two<ol><li>Three</li></ol></li><li><p>Four</p></li></ul>tail',
  '<table><tbody><tr><td>a</td><td><p>b</p>c</td></tr><tr><td>d</td><td>e</td></tr></tbody></table>f',
  '<blockquote><p>one</p><blockquote>two<br>three</blockquote></blockquote><h2>four <b>five</b></h2>',
]

// The seed is fixed, so a round that fails can be repeated.
test.for(BODIES)('the same at any place of a body: %#', body => {
  const random = seededRandom(77)
  for (let round = 0; round < 40; round++) {
    const { editor, session, range } = openEditor(body)
    // The editor itself is among the nodes, so a place may also lie directly between its blocks.
    const nodes = [editor, ...listNodes(editor, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)]
    const pickPlace = () => {
      const node = random.pick(nodes.filter(({ nodeName }) => nodeName !== 'BR'))
      // The added one makes the end of a node a possible place: a text of four characters has the
      // offsets 0 to 4.
      return [node, random.below((node instanceof Text ? node.length : node.childNodes.length) + 1)] as const
    }
    range.setStart(...pickPlace())
    range.collapse(true)
    // If the second place lies before the first, `setEnd` moves the start there too, and the round
    // tests a caret instead of a selection.
    if (random.chance()) range.setEnd(...pickPlace())
    // `range` is live, so each opening starts from where the earlier changes of the editor have
    // left it.
    const open = () =>
      session.open({ trigger: 'toolbar', savedRange: range.cloneRange(), hasSelection: !range.collapsed })
    open()
    session.commit('close')
    // A caret behind the last element of a line leaves a break there.
    if (editor.innerHTML !== body) {
      // Apart from breaks the body must be unchanged. The rest of the round is skipped, because it
      // compares with the exact body.
      expect(editor.innerHTML.replaceAll('<br>', '')).toBe(body.replaceAll('<br>', ''))
      editor.remove()
      continue
    }
    const isInline = random.chance()
    open()
    propose(session, NEW, isInline)
    expect(session.serializeBody()).toBe(body)
    session.commit('discard')
    expect(editor.innerHTML).toBe(body)

    open()
    propose(session, NEW, isInline)
    const shown = editor.cloneNode(true) as HTMLElement
    // Without the panel and the text set aside, the copy holds what the user reads as the result.
    // Its text must equal that of the accepted body.
    for (const hidden of shown.querySelectorAll('[data-ai-edit-anchor], [id^=ai-original]')) hidden.remove()
    session.commit('accept')
    const accepted = editor.innerHTML
    expect(editor.textContent).toBe(shown.textContent)
    // No name of the assistant may remain, and no empty element, such as one half of a bold text
    // that was cut at its edge.
    expect(accepted).not.toMatch(/ai-|<(a|b|i|u|p)\b[^>]*><\/\1>/)
    // The parser rearranges HTML that is not valid, such as a `div` in a `p`. The accepted body
    // must come through parsing unchanged, or it would look different when it is opened again.
    editor.innerHTML = accepted
    expect(editor.innerHTML).toBe(accepted)
    editor.remove()
  }
})

// The number is the caret's offset in the typed text "aHello world". It has 12 characters, so 11
// is the last offset that leaves one to select in the second opening.
test.for([
  ['bold text', '<p><b>|</b></p>', 3],
  ['list item', '<ul><li>|</li></ul>', 3],
  ['paragraph', '<p>|</p>', 0],
  ['text of no block', '|', 11],
] as const)(
  'undo still removes a whole typed step after the assistant was used: %s',
  async ([, html, caret]) => {
    const { editor, session, openSession, range } = openEditor(html.replace('|', 'a|'))
    const original = editor.innerHTML
    await userEvent.keyboard('Hello world')
    const typed = editor.innerHTML
    const text = getSelection()?.anchorNode as Text
    range.setStart(text, caret)
    range.collapse(true)
    openSession()
    session.commit('close')
    expect(editor.innerHTML).toBe(typed)
    // The same text node is used again, so closing must have put the divided text back together in
    // it. With a shorter node, `setEnd` would throw.
    range.setEnd(text, caret + 1)
    openSession()
    propose(session, NEW, INLINE)
    session.commit('discard')
    expect(editor.innerHTML).toBe(typed)
    editor.focus()
    // One undo must take back the whole typed step and leave the "a" from the start. That works
    // only if the session leaves the browser's undo history usable.
    await userEvent.keyboard(UNDO)
    expect(editor.innerHTML).toBe(original)
  },
)

test('the user can type around the panel, and it stays in its place', async () => {
  const { editor, session, openSession, range } = openEditor('<p>Hell|o world</p>')
  openSession()
  expect(snapshotContext().has('aiWrite.open')).toBe(true)
  // The caret goes to the end of the first half, "Hell". Typing "s", a new line and "n" gives
  // "Hells" and "n", and the "n" joins the second half, "o world", once the panel is left out.
  range.selectNodeContents(editor.firstElementChild as Element)
  getSelection()?.collapse(range.endContainer, range.endOffset)
  editor.focus()
  await userEvent.keyboard('s{Enter}n')
  expect(session.serializeBody()).toBe('<p>Hells</p><p>no world</p>')
  session.commit('close')
  expect(editor.innerHTML).toBe('<p>Hells</p><p>no world</p>')
  expect(snapshotContext().has('aiWrite.open')).toBe(false)
})

test('a quoted message keeps its text, whatever names it has', () => {
  // The quote has an id like that of an answer. The session must not take it for its own and
  // remove it.
  const { editor, session, openSession } = openEditor('<p>|</p><div id="ai-generated-1">Quote</div>')
  openSession()
  expect(session.serializeBody()).toContain('Quote')
  propose(session, NEW, BLOCK)
  session.commit('discard')
  expect(editor.textContent).toBe('Quote')
})

test('a change of the text ends what was opened over a selection, but not what is typed into the panel', () => {
  const { editor, session, startSession, openSession, range } = openEditor('<p>Hello |world|</p>')
  let bails = 0
  // The callback throws, and still the session must close and give the text back.
  const guarded = startSession(() => {
    bails++
    throw new Error('The panel has gone')
  })
  guarded.open({ trigger: 'shortcut', savedRange: range, hasSelection: true })
  propose(guarded, NEW, INLINE)
  // The listener sits on the editor, so the event has to bubble. The result holds the handler's
  // answer, whether the session is open, and the number of bails so far.
  const inputAt = (target: Element | null) => {
    let answer: boolean | undefined
    editor.addEventListener('input', event => (answer = guarded.handleHostInput(event)), { once: true })
    target?.dispatchEvent(new Event('input', { bubbles: true }))
    return [answer, guarded.isOpen, bails]
  }
  // Input in the panel is no change of the message. Input in the editor ends the session once; the
  // second one still asks the host to read the body, but does not bail again.
  expect([inputAt(guarded.anchorEl), inputAt(editor), inputAt(editor)]).toEqual([
    [false, true, 0],
    [true, false, 1],
    [true, false, 1],
  ])
  expect(editor.innerHTML).toBe('<p>Hello world</p>')
  // Opening again without closing puts the panel at the top of the editor, and an answer can still
  // be streamed there.
  expect([openSession().placement, openSession().placement]).toEqual(['block-end', 'editor-top'])
  expect(session.beginStreaming({ isInline: false, isReplacementMode: false })).not.toBeNull()
})

test('the next answer takes the place of the last, and keeps what both would replace', () => {
  const { editor, session, openSession } = openEditor('<p>Hello |old| world</p>')
  openSession()
  const first = propose(session, 'one', INLINE)
  session.prepareRegeneration()
  // Another composer of the same window has a highlight too.
  const other = openEditor('<p>|x</p>')
  other.openSession()
  propose(other.session, 'other', BLOCK)
  other.session.prepareRegeneration()
  const second = propose(session, 'two', BLOCK)
  second.appendChunk('three')
  // The first stream ended with the regeneration, so what arrives late must not show.
  first.appendChunk('late')
  session.settleStreaming({ subject: 'S' })
  expect(session.hasContent).toBe(true)
  // The replaced "old" is still in the editor until the accept, and "three" has taken the place of
  // "two", because a chunk holds the whole answer so far.
  expect(editor.textContent).toBe('Hello oldthree world')
  other.session.commit('bail')
  expect(other.editor.innerHTML).toBe('<p>x</p>')
  expect([session.commit('accept'), editor.innerHTML]).toEqual([
    { metadata: null },
    '<p>Hello three world</p>',
  ])
})

test('the selection is marked in the body that the assistant gets', () => {
  const { session, openSession, range, editor } = openEditor('<p>a <b>b|c</b></p><p>d|e</p>')
  openSession()
  const marks = { range, startMarker: 'S', endMarker: 'E' }
  // The markers are comments at the ends of the range, and the panel is left out even though it is
  // open.
  expect(session.serializeBody(marks)).toBe('<p>a <b>b<!--S-->c</b></p><p>d<!--E-->e</p>')
  const { savedRange } = session
  const parked = {
    kind: 'idle',
    hasSelection: true,
    initialMode: 'ai_write',
    selection: savedRange && serializeEditorRange(savedRange, editor),
    preview: null,
  } as const
  session.commit('close')
  // After the close the editor no longer holds a panel, so there is nothing to continue.
  expect(session.adopt(parked)).toBe(false)
  openSession()
  const html = editor.innerHTML
  session.commit('close')
  editor.innerHTML = html
  // A session that had a selection cannot be adopted without one. The failed attempt must leave
  // the editor in a state in which the next one succeeds.
  expect([session.adopt({ ...parked, selection: null }), session.adopt(parked)]).toEqual([false, true])
  expect(session.savedRange?.toString()).toBe('cd')
  // A collapsed range has no text to mark, and the call must throw instead of returning a body
  // without marks.
  range.collapse(true)
  expect(() => session.serializeBody(marks)).toThrow('no longer in the editor')
})

test('an answer runs nothing, loads nothing and changes nothing but its own text', async () => {
  const held = 'https://held.test/a.png'
  const { editor, session, openSession } = openEditor(
    `<p id="own" style="color: red">|Own</p><img src="${held}" data-cid="c">`,
  )
  const requests = new Set<string>()
  const observer = new PerformanceObserver(list => {
    for (const { name } of list.getEntries()) requests.add(name)
  })
  observer.observe({ type: 'resource' })
  onTestFinished(() => observer.disconnect())
  openSession()
  // Each place in the answer that could load something has its own name, so a failure tells which
  // one did.
  const address = (name: string) => `https://tracker.test/${name}.png`
  propose(
    session,
    `<style>body, #own { color: blue !important; background: url(${address('sheet')}) }</style>
    <script>window.hacked = 1</script><img src="x" onerror="window.hacked = 2">
    <form action="https://tracker.test"><input type="image" src="${address('input')}"><button>Pay</button></form>
    <iframe srcdoc="<script>top.hacked = 3</script>"></iframe><svg><image href="${address('svg')}"/></svg>
    <img src="${address('img')}" alt="Logo"><img srcset="${address('set')} 1x"><video poster="${address('poster')}"></video>
    <table background="${address('table')}"><tbody><tr><td style="background: u\\72l(${address('cell')})">Cell</td></tr></tbody></table>
    <p style="--a: url(${address('var')}); background: var(--a); list-style: url(${address('list')}); position: fixed; inset: 0; font-weight: bold">Bold</p>
    <div data-ai-edit-anchor="true" id="vedovud-signature">Text</div><img src="${held}" data-fw-url="https://tracker.test">`,
    BLOCK,
  )
  // Read before the accept, while the answer still has its own container.
  const shown = editor.querySelector('[id^=ai-generated]')?.innerHTML ?? ''
  session.commit('accept')
  // This request proves that requests are seen, and that those before it would have been.
  editor.append(Object.assign(new Image(), { src: address('last') }))
  // The observer reports later than the request is made, so the test has to wait for it.
  await expect.poll(() => requests.has(address('last'))).toBe(true)
  expect([...requests].filter(name => name.includes('tracker'))).toEqual([address('last')])
  expect(Reflect.get(window, 'hacked')).toBeUndefined()
  // The style sheet in the answer aims at this paragraph with `!important`. It stays red only if
  // the sheet was dropped.
  expect(getComputedStyle(editor.querySelector('#own') as Element).color).toBe('rgb(255, 0, 0)')
  // Pictures that the message does not have are replaced by their description, such as "Logo". The
  // known one comes back as the message's own element, with `data-cid` and without the answer's
  // data attribute. Of the shorthand styles, the longhands for text with a value of their own
  // remain.
  expect(shown.replace(/\s+/g, ' ').trim()).toBe(
    'Pay Logo<table><tbody><tr><td style="background-color: initial;">Cell</td></tr></tbody></table>' +
      '<p style="list-style-type: initial; font-weight: bold;">Bold</p><div>Text</div>' +
      `<img src="${held}" data-cid="c">`,
  )
})
