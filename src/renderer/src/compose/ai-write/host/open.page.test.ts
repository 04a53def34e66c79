import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, reactive } from 'vue'
import { applyConfirmed, appPreferences } from '#renderer/core/preferences/preferences.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { type Composer, createComposer, provideComposer } from '../../composer.ts'
import type { ComposerEmit, ComposerInputs } from '../../composer-context.ts'
import type { AiWritePanelMethods } from '../panel-contract.ts'
import EmptyLineHint from './empty-line-hint.vue'
import SelectionToolbar from './selection-toolbar.vue'

const openComposer = async (html: string, given: Partial<ComposerInputs> = {}) => {
  applyConfirmed({
    aiWriteAutoOpenOnReply: true,
    aiWriteSpaceTrigger: true,
    aiWriteSpaceOptoutRetired: false,
  })
  const reports: string[] = []
  const emitted: string[] = []
  const emit = ((name: string) => emitted.push(name)) as unknown as ComposerEmit
  openPageBridge({
    tracking: {
      // One line for each report, the name followed by its values, as in 'ai_write_opened toolbar
      // compose false'.
      event(name, fields) {
        reports.push([name, ...Object.values(fields)].join(' '))
        return { success: true, data: true }
      },
    },
    config: { setAiWriteSpaceTrigger: () => true },
  })
  const inputs = reactive<ComposerInputs>({ mode: 'new', accounts: [exampleAccount('gmail', [])], ...given })
  let composer: Composer | undefined
  showComponent({
    setup() {
      const created = createComposer(inputs, emit)
      provideComposer(created)
      composer = created
      // Gives the composer its elements through function refs, which also pass null when the
      // component goes away.
      const hold = (name: 'bodyArea' | 'editor') => (element: unknown) => {
        created[name] = element as HTMLElement | null
      }
      // Made once in setup: a later render finds the same HTML string and leaves alone what the
      // test has changed in the editor.
      const text = { contenteditable: true, tabindex: 0, innerHTML: html, style: 'padding: 16px' }
      return () =>
        h('div', { ref: hold('bodyArea'), style: 'position: relative; inline-size: 400px' }, [
          h('div', { ref: hold('editor'), ...text }),
          h(EmptyLineHint),
          h(SelectionToolbar),
        ])
    },
  })
  await nextTick()
  const { editor } = composer ?? {}
  if (!composer || !editor) throw new Error('No composer')
  // Ends the priming by hand and drops the events of the start, so that the list holds only what
  // the test itself causes.
  composer.state.priming = false
  emitted.length = 0
  const select = (start: [Node | null, number], end = start): void => {
    // Without an end, this sets a caret. A missing node leaves the selection as it was, without an
    // error.
    if (start[0] && end[0]) getSelection()?.setBaseAndExtent(start[0], start[1], end[0], end[1])
  }
  return { composer, editor, reports, emitted, select }
}

test('the panel opens at the caret and closes without a trace, so no draft is saved', async () => {
  const html = '<p>Hello world</p><div id="vedovud-signature">Ada</div>'
  const { composer, editor, emitted, reports, select } = await openComposer(html)
  composer.openAiWrite()
  // Without a caret the panel opens where the user would write.
  expect(editor.firstElementChild).not.toBe(composer.aiSession.anchorEl)
  // The panel goes between the text and the signature.
  expect(composer.aiSession.anchorEl?.nextElementSibling?.id).toBe('vedovud-signature')
  await composer.handleCursorAiWriteClose()

  const text = editor.querySelector('p')?.firstChild ?? null
  select([text, 5])
  composer.openAiWrite('shortcut')
  // Opening an open panel has no effect: the reports below hold a single line for the shortcut.
  composer.openAiWrite('shortcut')
  expect(composer.getCursorContextForAi()).toMatchObject({ text_before_cursor: 'Hello' })
  // With the selection gone, closing can restore the caret only from what the session kept.
  getSelection()?.removeAllRanges()
  await composer.handleCursorAiWriteClose()
  // The same HTML as at the start and no event at all, so nothing tells the host of a change.
  expect([editor.innerHTML, emitted]).toEqual([html, []])
  expect([getSelection()?.anchorNode, getSelection()?.anchorOffset, document.activeElement]).toEqual([
    text,
    5,
    editor,
  ])
  expect(reports.filter(line => line.startsWith('ai_write'))).toEqual([
    'ai_write_opened toolbar compose false',
    'ai_write_opened shortcut compose false',
  ])
})

test('a paragraph selected by a triple click keeps the next one out of it', async () => {
  const { composer, editor, select } = await openComposer('<p>a</p><p>b</p>')
  const [first, second] = editor.children
  // Such a selection ends at offset 0 of the next paragraph, without any of its text. Taken as it
  // is, it would put the panel after 'b' or inside that paragraph, and not right after 'a'.
  select([first?.firstChild ?? null, 0], [second ?? null, 0])
  composer.openAiWrite()
  expect(composer.aiSession.savedRange?.toString()).toBe('a')
  expect(first?.nextSibling).toBe(composer.aiSession.anchorEl)
})

const SIGNED = '<div><br></div><div id="vedovud-signature">Ada</div>'
const QUOTE = '<div class="gmail_quote">Question</div>'

// Each case names the mode, the content, and the text that stays selected. In a reply or a draft
// the quote is cut off along with the signature, but in a new message a quote is something the
// user pasted, so 'See:Question' stays whole.
test.for([
  ['an answer', 'reply', `<p>Yes</p>${SIGNED}${QUOTE}`, 'Yes'],
  ['an answer without a signature', 'draft', `<p>Yes</p>${QUOTE}`, 'Yes'],
  ['an answer that is not written yet', 'reply', SIGNED + QUOTE, ''],
  ['a new message with a pasted mail', 'new', `<p>See:</p>${QUOTE}${SIGNED}`, 'See:Question'],
  [
    'a text in place of the promotional line',
    'new',
    '<div><br></div><div data-vdv-sig="1">One</div><div data-vdv-sig="1">Two</div>',
    'OneTwo',
  ],
] as const)(
  "when all of %s is selected, only the user's text is rewritten, not signature and quote",
  async ([, mode, html, selected]) => {
    const { composer, editor, select } = await openComposer(html, { mode })
    select([editor, 0], [editor, editor.childNodes.length])
    composer.openAiWrite()
    expect(composer.aiSession.savedRange?.toString()).toBe(selected)
    // With only an empty line left, nothing counts as selected, although the user had selected
    // everything.
    expect(composer.aiSession.hasTextSelection).toBe(selected !== '')
  },
)

// Each case gives the mode, further inputs, whether the first call opens the panel, and the one
// report expected in the end. A blank prompt counts as none, so it gives 'auto_reply'; a real one
// opens the panel even for a forwarded message.
test.for([
  ['reply', {}, true, 'auto_reply reply'],
  ['replyAll', {}, true, 'auto_reply reply_all'],
  ['reply', { replyAiPrompt: ' ' }, true, 'auto_reply reply'],
  ['forward', { replyAiPrompt: ' Thank them ' }, true, 'reply_prompt forward'],
  // The mode can still change to that of a reply, which then opens the assistant.
  ['forward', {}, false, 'auto_reply reply'],
  ['new', { replyAiPrompt: 'Thank them' }, false, 'reply_prompt reply'],
] as const)(
  'an answer opens the assistant by itself, once: %s %o',
  async ([mode, given, opensAtOnce, opening]) => {
    const { composer, reports } = await openComposer('<p>a</p>', { mode, ...given })
    const prompts: string[] = []
    // Only the method that receives the prompt is there. It must get 'Thank them' without the
    // blanks around it.
    composer.aiPanel = {
      prefillPrompt: text => prompts.push(text),
    } as Partial<AiWritePanelMethods> as AiWritePanelMethods
    await composer.fireAutoReplyOpenOnce(mode)
    expect(composer.aiSession.isOpen).toBe(opensAtOnce)
    // Two more calls, each with the panel closed. If the first call opened it, neither may do so
    // again; if not, the reply opens it and the replyAll after that does not. Either way one
    // report is left.
    for (const kind of ['reply', 'replyAll'] as const) {
      composer.closeAiWrite('bail')
      await composer.fireAutoReplyOpenOnce(kind)
    }
    expect(reports.filter(line => line.startsWith('ai_write'))).toEqual([`ai_write_opened ${opening} false`])
    expect(prompts).toEqual(opening.startsWith('reply_prompt') ? ['Thank them'] : [])
  },
)

test('a user who just writes the answer writes below the panel', async () => {
  const { composer, editor } = await openComposer('<div><br></div><p>Quote</p>', { mode: 'reply' })
  editor.focus()
  // Typing goes on in the empty line below the panel, which the serialized body leaves out.
  await composer.fireAutoReplyOpenOnce('reply')
  await userEvent.keyboard('Hi')
  expect(composer.aiSession.serializeBody()).toBe('<div>Hi</div><p>Quote</p>')
})

test('the panel does not open by itself when that is switched off', async () => {
  const { composer } = await openComposer('<p>a</p>', { mode: 'reply' })
  applyConfirmed({ aiWriteAutoOpenOnReply: false })
  await composer.fireAutoReplyOpenOnce('reply')
  // The first call used up the only chance even though the setting kept the panel shut, so
  // switching the setting on again does not open it later.
  applyConfirmed({ aiWriteAutoOpenOnReply: true })
  await composer.fireAutoReplyOpenOnce('replyAll')
  expect(composer.aiSession.isOpen).toBe(false)
})

test('after an unused panel is closed, the user can stop the space bar from opening it, and undo that', async () => {
  const { composer, editor, select } = await openComposer('<p><br></p>')
  const openWithSpace = () => {
    // Puts the caret in the empty paragraph, opens the panel as the space bar does, and tells
    // whether the offer to stop that is shown.
    select([editor.firstChild, 0])
    composer.openAiWrite('space')
    return composer.showSpaceOptout
  }
  expect(openWithSpace()).toBe(false)
  // Closing a panel that never had a prompt is what brings up the offer, and only at the next
  // opening: the first gives false, the second true.
  composer.handleAiWriteDismissed({ hadPrompt: false })
  await composer.handleCursorAiWriteClose()
  expect(openWithSpace()).toBe(true)
  await composer.handleSpaceOptout()
  expect([appPreferences.aiWriteSpaceTrigger, composer.showSpaceOptout]).toEqual([false, false])
  const [toast] = useAppToast().toasts.value
  expect([toast?.text, toast?.hideClose]).toEqual(['Space no longer opens the assistant', true])
  // Undo restores the space bar and leaves the offer unretired, so it may appear again later. The
  // panel that is open now still does not show it.
  await toast?.action?.onClick()
  expect([appPreferences.aiWriteSpaceTrigger, appPreferences.aiWriteSpaceOptoutRetired]).toEqual([
    true,
    false,
  ])
  expect(composer.showSpaceOptout).toBe(false)
})

test('an empty line shows how to ask the assistant, and a selected text has a button to rewrite it', async () => {
  const { composer, editor, select } = await openComposer('<p>Hello world</p><p><br></p>')
  const hint = page.getByText('Press Space to write with the assistant')
  const rewrite = page.getByRole('button', { name: 'Rewrite' })
  editor.focus()
  // The caret goes into the empty second paragraph, the only place here where the hint can show.
  select([editor.lastChild, 0])
  await expect.element(hint).toBeVisible()
  const text = editor.firstChild?.firstChild ?? null
  select([text, 0], [text, 5])
  await expect.element(hint).not.toBeVisible()
  await expect.element(rewrite).toBeVisible()
  // The click must not lose the selection: 'Hello' has to reach the session as the text to
  // rewrite. Once the panel is open, the button is gone.
  await rewrite.click()
  expect([composer.aiSession.savedRange?.toString(), composer.aiSession.hasTextSelection]).toEqual([
    'Hello',
    true,
  ])
  await expect.element(rewrite).not.toBeInTheDocument()
})

test('after leaving the panel above an answer by keyboard, the user writes below it', async () => {
  const { composer, editor } = await openComposer('<p>Hello</p>')
  await composer.fireAutoReplyOpenOnce('reply')
  // Stands in for the panel's prompt field, so that the focus has something inside the anchor to
  // leave from.
  const prompt = document.createElement('input')
  composer.aiSession.anchorEl?.append(prompt)
  prompt.focus()
  // Going backwards from a panel at the top would lead out above the text. The typed 'New' must
  // still land in the paragraph below, before 'Hello'.
  await userEvent.tab({ shift: true })
  await userEvent.keyboard('New')
  expect(editor.lastElementChild?.textContent).toBe('NewHello')
})
