/*
 * Exercises link editing in a real browser page, since the results depend on its editing commands,
 * selection and layout. The first two tables call the address check and the link writer directly,
 * the latter on a bare editable element. The later tests mount a small host that registers itself
 * for the right-click menu, open the card through the two window functions at the coordinates of
 * rendered elements, and then work it by keyboard and pointer.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { defineComponent, h, onBeforeUnmount, onMounted, ref, shallowRef } from 'vue'
import { areShortcutsSuspended } from '#renderer/core/keymap/suspension.ts'
import { provideScreenShown } from '#renderer/core/shell-host.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { registerComposeLinkMenuHost } from './link-menu.ts'
import LinkPopover from './link-popover.vue'
import {
  applyLinkToRange,
  captureRangeIn,
  normalizeLinkUrl,
  rangeOverAnchor,
  removeLinkOverRange,
} from './links.ts'

const OLD = 'https://old.test/'
/**
 * The ampersand and the quotes make a missing escape visible, because the address is written into
 * markup as an attribute and, for a bare caret, also as text.
 */
const NEW = 'https://new.test/?a=1&b="2"'

const showEditor = (html: string): HTMLElement => {
  const editor = document.body.appendChild(document.createElement('div'))
  editor.contentEditable = 'true'
  editor.innerHTML = html
  onTestFinished(() => editor.remove())
  return editor
}

/** Selects the text between the marks "[" and "]", and removes the marks. */
const selectMarked = (editor: HTMLElement): Range | null => {
  const range = document.createRange()
  const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT)
  let isMarked = false
  // Each mark is deleted before the next one is searched, so the offsets count in the text without
  // marks: "See [this] now" gives a range from 4 to 8. The two marks may stand in different text
  // nodes.
  for (let node = texts.nextNode() as Text | null; node; node = texts.nextNode() as Text | null) {
    const start = node.data.indexOf('[')
    if (start >= 0) {
      node.deleteData(start, 1)
      range.setStart(node, start)
      isMarked = true
    }
    const end = node.data.indexOf(']')
    if (end < 0) continue
    node.deleteData(end, 1)
    range.setEnd(node, end)
  }
  // Without an opening mark the result is null, and applyLinkToRange then falls back to the end of
  // the editor.
  return isMarked ? range : null
}

test.each([
  ['https://x.test/a?b#c', 'https://x.test/a?b#c'],
  [' HTTP://x.test/my file ', 'HTTP://x.test/my%20file'],
  ['x.test', 'https://x.test'],
  ['x.test:8080/a', 'https://x.test:8080/a'],
  ['localhost:3000', 'https://localhost:3000'],
  ['münchen.test/bier', 'https://münchen.test/bier'],
  ['ada@x.test', 'mailto:ada@x.test'],
  ['mailto:ada@x.test?subject=Hi', 'mailto:ada@x.test?subject=Hi'],
  ['tel:+49 30 1234', 'tel:+49%2030%201234'],
  ['javascript:alert(1)', null],
  ['java\tscript:alert(1)', null],
  ['\u0001 JavaScript:alert("x.test")', null],
  ['javascript://x.test/%0aalert(1)', null],
  ['data:text/html,<script>alert(1)</script>', null],
  ['vbscript:x.test', null],
  ['file:///etc/passwd', null],
  ['blob:https://x.test/1', null],
  ['//x.test', null],
  ['user:secret@x.test', null],
  ['https://', null],
  ['hello', null],
  ['  ', null],
])('%j typed as an address becomes %j', (typed, expected) => {
  expect(normalizeLinkUrl(typed)).toBe(expected)
})

/**
 * The address as innerHTML writes it inside an attribute. In text the ampersand stays escaped but
 * quotes do not, which is why the caret case turns them back.
 */
const NEW_HREF = 'https://new.test/?a=1&amp;b=&quot;2&quot;'

// With a null text the selected words stay and createLink wraps them. That also holds for a caret
// in a link, because the range is first widened to that whole link. The other rows go through
// insertHTML, and there the spaces beside the new link are expected as &nbsp;.
test.each([
  [
    'a selected word becomes the link',
    'See <b>[this]</b> now',
    null,
    `See <b><a href="${NEW_HREF}">this</a></b> now`,
  ],
  [
    'a caret gets the address as text',
    '<p>See:[]</p>',
    null,
    `<p>See:<a href="${NEW_HREF}">${NEW_HREF.replaceAll('&quot;', '"')}</a></p>`,
  ],
  [
    'a text replaces the selection',
    'See [this] now',
    '<i>',
    `See&nbsp;<a href="${NEW_HREF}">&lt;i&gt;</a>&nbsp;now`,
  ],
  [
    'a caret in a link replaces all of it',
    `See <a href="${OLD}">th[]is</a>`,
    'that',
    `See&nbsp;<a href="${NEW_HREF}">that</a>`,
  ],
  [
    'a selection of just one link is that link',
    `See[ <a href="${OLD}">this</a> ]`,
    'that',
    `See&nbsp;<a href="${NEW_HREF}">that</a>`,
  ],
  ['no link gets into another one', `<a href="${OLD}">th[]is</a>`, null, `<a href="${NEW_HREF}">this</a>`],
  [
    'it takes the font of the text around it',
    `<div style="font-family: Arial; font-size: 20px">See <a href="${OLD}">th[]is</a></div>`,
    'that',
    `<div style="font-family: Arial; font-size: 20px">See&nbsp;<a href="${NEW_HREF}">that</a></div>`,
  ],
  [
    'it takes the font of the line in which the selection begins',
    '<p style="font-family: Arial">See [this</p><p style="font-family: Arial">and] that</p>',
    'that',
    `<p style="font-family: Arial">See&nbsp;<a href="${NEW_HREF}">that</a>&nbsp;that</p>`,
  ],
  [
    'a new text within bold text is bold',
    '<p><b>See [this] now</b></p>',
    'that',
    `<p><b>See&nbsp;</b><a href="${NEW_HREF}" style="font-weight: 700;">that</a><b>&nbsp;now</b></p>`,
  ],
  [
    'it stays in an indented line',
    '<blockquote><div>See:[]</div></blockquote>',
    'that',
    `<blockquote><div>See:<a href="${NEW_HREF}">that</a></div></blockquote>`,
  ],
  ['without a selection it goes to the end', '<p>One</p>', 'two', `<p>One<a href="${NEW_HREF}">two</a></p>`],
])('%s, and one undo takes it back', (_, html, text, expected) => {
  const editor = showEditor(html)
  const range = selectMarked(editor)
  // Read after the marks are gone, because undo restores the text that the command found, not the
  // marked one.
  const before = editor.innerHTML
  applyLinkToRange(editor, range, NEW, text)
  expect(editor.innerHTML).toBe(expected)
  // A single undo must be enough. If the link were written by two commands, the first of them
  // would still stand here.
  document.execCommand('undo')
  expect(editor.innerHTML).toBe(before)
})

/**
 * Looked up on the window at the time of the call, as the functions are put there only when an
 * editor registers.
 */
const menuFunction = (name: 'State' | 'Action') => Reflect.get(window, `__vedovudComposeLinkMenu${name}`)
/**
 * The centre is in viewport coordinates, which is what elementFromPoint expects in the menu
 * functions.
 */
const centerOf = (element: Element): [x: number, y: number] => {
  const { left, top, width, height } = element.getBoundingClientRect()
  return [left + width / 2, top + height / 2]
}

/** An editor that shows the card and provides the entries of the right-click menu, as a composer does. */
const showHost = async (html: string) => {
  // A fixed size keeps the text in view. A point outside the viewport hits no element, and the
  // menu would find no host.
  await page.viewport(700, 400)
  const events = recordCalls<[name: string, properties: Record<string, unknown>]>()
  openPageBridge({ tracking: { event: events.answer } })
  const canOpen = ref(true)
  const isScreenShown = ref(true)
  const body = shallowRef<HTMLElement | null>(null)
  const host = defineComponent(() => {
    provideScreenShown(() => isScreenShown.value)
    const range = shallowRef<Range | null>(null)
    const open = (next: Range | null) => {
      // A null range means the editor's own selection, as the contract of openAdd allows.
      range.value = next ?? (body.value && captureRangeIn(body.value))
    }
    let unregister = () => {}
    onMounted(() => {
      if (!body.value) return
      const editor = body.value
      // The content is set by hand once. The rendered div has no children of its own, so later
      // renders leave the edited text alone.
      editor.innerHTML = html
      unregister = registerComposeLinkMenuHost(editor, {
        openAdd: open,
        openEdit: link => open(rangeOverAnchor(link)),
        removeLink: link => removeLinkOverRange(editor, rangeOverAnchor(link)),
        canOpen: () => canOpen.value,
      })
    })
    onBeforeUnmount(() => unregister())
    // The attribute is what the menu searches for from the point upwards; without it the
    // registration would never be found.
    return () => [
      h('div', { ref: body, contenteditable: 'true', 'data-rich-link-editor': '', style: 'padding: 40px' }),
      h('button', 'Elsewhere'),
      body.value &&
        range.value &&
        h(LinkPopover, {
          editor: body.value,
          range: range.value,
          surface: 'compose',
          onClose: () => {
            range.value = null
          },
        }),
    ]
  })
  showComponent(host)
  const editor = body.value
  if (!editor) throw new Error('The editor is not there')
  return { editor, canOpen, isScreenShown, events }
}

/**
 * Locators search anew at each use, so the same two serve for every card that opens and closes.
 */
const card = page.getByRole('dialog')
const addressField = page.getByLabelText('Address')

test('the right-click menu adds, changes and removes the link under the pointer, and nothing while the host is busy', async () => {
  const { editor, canOpen, events } = await showHost(`<p>One <b>word</b> and <a href="${OLD}">a link</a></p>`)
  const [state, act] = [menuFunction('State'), menuFunction('Action')]
  const word = centerOf(editor.querySelector('b') as Element)
  expect(state(...word)).toEqual({ anchorHref: null })
  // The word is in no link yet, so there is nothing to edit or remove, although the host itself is
  // found.
  expect([act('edit', ...word), act('remove', ...word)]).toEqual([false, false])

  // A selection that is not collapsed wins over the caret at the pointer, so the whole word
  // becomes the link.
  getSelection()?.selectAllChildren(editor.querySelector('b') as Element)
  expect(act('add', ...word)).toBe(true)
  await expect.element(addressField).toHaveFocus()
  await userEvent.keyboard('new.test{Enter}')
  await expect.element(card).not.toBeInTheDocument()
  expect(editor.querySelector('b')?.innerHTML).toBe('<a href="https://new.test">word</a>')
  expect(document.activeElement).toBe(editor)

  // The word is now the first link, which moves the old one to index 1.
  const link = centerOf(editor.querySelectorAll('a')[1] as Element)
  expect(state(...link)).toEqual({ anchorHref: OLD })
  expect(act('edit', ...link)).toBe(true)
  await expect.element(addressField).toHaveValue(OLD)
  await page.getByLabelText('Text').fill('another')
  await userEvent.keyboard('{Enter}')
  await expect.element(card).not.toBeInTheDocument()
  // The replaced text was inserted as HTML, which may leave non-breaking spaces around it.
  expect(editor.textContent.replaceAll('\u00a0', ' ')).toBe('One word and another')
  // Only the second round changed the text field, so only that event reports an edited text.
  expect(events.calls.map(([name, { mode, text_edited }]) => [name, mode, text_edited])).toEqual([
    ['compose_link_applied', 'create', false],
    ['compose_link_applied', 'edit', true],
  ])

  // Measured again, because "another" has a different width from "a link".
  const changed = centerOf(editor.querySelectorAll('a')[1] as Element)
  canOpen.value = false
  // The same point works again two lines later, so the refusal comes from canOpen alone.
  expect([state(...changed), act('remove', ...changed)]).toEqual([null, false])
  canOpen.value = true
  expect(act('remove', ...changed)).toBe(true)
  // The former link keeps its text but no longer counts as an anchor.
  expect([...editor.querySelectorAll('a')].map(({ textContent }) => textContent)).toEqual(['word'])
})

test('Escape, the shortcut and a press elsewhere close the card and change nothing', async () => {
  const { editor } = await showHost(`<p><a href="${OLD}">a link</a> and more</p>`)
  const before = editor.innerHTML
  // Listens on the body, outside the editor, to catch keys that get past the card.
  const outerKeys = recordCalls<[KeyboardEvent]>()
  document.body.addEventListener('keydown', outerKeys.answer)
  onTestFinished(() => document.body.removeEventListener('keydown', outerKeys.answer))
  // The last way is Enter on an address that normalizeLinkUrl refuses: the card closes, and the
  // old link must stay as it was.
  const closings = [
    () => userEvent.keyboard('{Escape}'),
    () => userEvent.keyboard('{Control>}k{/Control}'),
    () => page.getByRole('button', { name: 'Elsewhere' }).click(),
    () => userEvent.keyboard('javascript:alert(1){Enter}'),
  ]
  // All rounds share one editor, so each also needs the link that the round before left intact.
  for (const close of closings) {
    menuFunction('Action')('edit', ...centerOf(editor.querySelector('a') as Element))
    await expect.element(addressField).toHaveFocus()
    await close()
    await expect.element(card).not.toBeInTheDocument()
    expect(editor.innerHTML).toBe(before)
  }
  // Neither key may reach the outer listener, where it could set off something else besides
  // closing the card.
  expect(outerKeys.calls.filter(([{ key }]) => key === 'Escape' || key === 'k')).toEqual([])
  expect(document.activeElement).toBe(editor)
  // Editing works on a range over the whole anchor, and this range is the selection again once the
  // focus is back.
  expect(getSelection()?.toString()).toBe('a link')
})

test('the card does not lie over another screen', async () => {
  const { editor, isScreenShown } = await showHost(`<p><a href="${OLD}">a link</a></p>`)
  menuFunction('Action')('edit', ...centerOf(editor.querySelector('a') as Element))
  await expect.element(card).toBeVisible()
  // Only the flag changes; the host stays mounted and nobody closes the card.
  isScreenShown.value = false
  await expect.element(card).not.toBeInTheDocument()
  // A suspension that outlived the card would leave the shortcuts off on the other screen.
  expect(areShortcutsSuspended.value).toBe(false)
})
