/*
 * Mounts the composer in a real page, opens the assistant's panel inside the message and checks
 * that typing, undo, paste, formatting and sending around it leave the user's text as expected.
 * The tests go through openMessage, directly or by writeReply or writeBelowPanel. It replaces the
 * bridge, so that a request only gets an answer when a test pushes events for its reqId. A caret
 * has to be set before openAiWrite, which captures it, and the tests that go on to ask wait for
 * the focus in the prompt first. Preferences are shared by the whole module, so tests that switch
 * the second protocol on also switch it off at their end.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { AiDraftWriteStart } from '#shared/types/ai-write.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import type { Signature } from '#shared/types/signature.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { ComposerInputs } from '../../composer-context.ts'
import InlineComposer from '../../inline-composer.vue'
import { useSignatures } from '../../store/signature-store.ts'

const ACCOUNT = exampleAccount('gmail', [])
/**
 * Locators search anew on each use, so they can stand here before anything is mounted. Without
 * exact, other text boxes whose name merely contains "Message" would match too.
 */
const editor = page.getByRole('textbox', { name: 'Message', exact: true })
const panel = page.getByRole('region', { name: 'Write with the assistant' })
const prompt = panel.getByRole('textbox')

/**
 * The prefilled body or the quoted mail must contain "Hello", because the helper waits for that
 * word before it returns. Entries in inputs come after the defaults and override them, which is
 * how a reply replaces mode "new".
 */
const openMessage = async (prefillBody: string, inputs: Partial<ComposerInputs> = {}) => {
  const requests: AiDraftWriteStart[] = []
  const { push } = openPageBridge({
    aiDraftWrite: {
      // Reports success at once and only records the request. The answer stays open until a test
      // pushes its events, so the state between question and answer can be held as long as needed.
      start(request) {
        requests.push(request)
        return { success: true, data: true }
      },
      cancel: () => ({ success: true, data: true }),
    },
    mail: { uploadInlineImage: () => new Promise(() => {}) },
    userCenter: { getInfo: () => ({ isDogfood: true }) as UserCenterInfo },
  })
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  showComponent(() =>
    h('div', { style: 'display: flex; block-size: 500px; inline-size: 700px' }, [
      h(InlineComposer, { mode: 'new', accounts: [ACCOUNT], prefillBody, ...inputs, ref: composer }),
    ]),
  )
  await nextTick()
  // Reads the ref on each call, since it is filled only by mounting. A composer that is not there
  // fails with a clear message and not with an undefined property.
  const api = () => {
    if (!composer.value) throw new Error('No composer')
    return composer.value
  }
  await expect.poll(() => api().snapshot().body).toContain('Hello')
  // Sends a prompt and returns the request it caused. Two prompts in one message need different
  // words: with the same words the poll would accept the earlier request at once, and the events
  // would go to its old reqId.
  const ask = async (words: string) => {
    await userEvent.fill(prompt, words)
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => requests.at(-1)?.body.user_prompt).toBe(words)
    const request = requests.at(-1)
    if (!request) throw new Error('No request')
    return request
  }
  return {
    api,
    // Answers with a whole replacement of the body, so the test has to set aiWriteV2Effective
    // first. The revision is echoed from the request itself, which ties the proposal to the text
    // as it was when the user asked.
    async propose(words: string, html: string) {
      const { reqId, body } = await ask(words)
      const mutation = {
        ...{ contract_version: 'ai-write-2', request_id: 'r', summary: 'Done' },
        base_revision: String(body.editor_revision),
        operations: [{ type: 'replace_body', target_id: 'body', html } as const],
      }
      push('aiDraftWrite', 'onEvent', { reqId, type: 'v2-mutation', mutation })
      push('aiDraftWrite', 'onEvent', { reqId, type: 'done' })
      // The pushed events only start the update of the panel. Waiting for Accept lets the caller
      // click it, or edit beside the finished answer, without a race.
      await expect.element(panel.getByRole('button', { name: 'Accept' })).toBeVisible()
    },
    // Answers in the streamed form: the whole HTML comes as one chunk, then the end is reported.
    // Unlike a proposal it names no revision and no target.
    async answer(words: string, html: string) {
      const { reqId } = await ask(words)
      push('aiDraftWrite', 'onEvent', { reqId, type: 'chunk', data: html })
      push('aiDraftWrite', 'onEvent', { reqId, type: 'done' })
      await expect.element(panel.getByRole('button', { name: 'Accept' })).toBeVisible()
    },
  }
}

test.for([
  ['Backspace', 0],
  ['Backspace', 1],
  ['Delete', 1],
] as const)('%s at the edge of the panel, %i answers, takes no line of the user', async ([key, answers]) => {
  const { api, answer } = await openMessage('<p>Hello</p><p>World</p>')
  // Taken before the panel opens. Comparing with it later also proves that a snapshot contains
  // neither the panel nor an answer that nobody has accepted.
  const before = api().snapshot().body
  const [first] = editor.element().children
  // Offset 5 is the end of "Hello", so the panel opens between the two paragraphs. The reference
  // to the first paragraph is taken before that, and so does not depend on what is inserted after
  // it.
  getSelection()?.collapse(first?.firstChild ?? null, 5)
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  if (answers) await answer('Say', '<p>Friday</p>')
  const below = editor.element().querySelector('[data-ai-edit-anchor] ~ p:last-child')
  editor.element().focus()
  // Delete is pressed at the end of the line above and Backspace at the start of the line below,
  // so both push against the panel. Two presses also cover the case in which the first one only
  // moves the caret.
  if (key === 'Delete') getSelection()?.collapse(first?.firstChild ?? null, 5)
  else getSelection()?.collapse(below?.firstChild ?? null, 0)
  await userEvent.keyboard(`{${key}}{${key}}`)
  expect(api().snapshot().body).toBe(before)
})

// Offset 2 in the second paragraph splits "World" into "Wo" and "rld" around the panel, so undo
// has to bring back one whole paragraph. Offset 0 in the first has no text before it.
test.for([
  ['within a paragraph', 1, 2, 0],
  ['within a paragraph', 1, 2, 1],
  ['above the text', 0, 0, 1],
] as const)(
  "what is typed over everything stays, and undo restores only the user's own text: %s, %i %i, %i answers",
  async ([, paragraph, offset, answers]) => {
    const { api, answer } = await openMessage('<p>Hello</p><p>World</p>')
    const before = api().snapshot().body
    getSelection()?.collapse(editor.element().children[paragraph]?.firstChild ?? null, offset)
    api().openAiWrite('shortcut')
    await expect.element(prompt).toHaveFocus()
    if (answers) await answer('Say', '<p>Friday</p>')
    editor.element().focus()
    document.execCommand('selectAll')
    await userEvent.keyboard('New')
    await expect.element(panel).not.toBeInTheDocument()
    expect(
      api()
        .snapshot()
        .body.replace(/<[^>]*>/g, ''),
    ).toBe('New')
    // How many steps of undo the typing takes depends on its pace. Before the first step there is nothing.
    await userEvent.keyboard('{Control>}zzzzz{/Control}')
    expect(api().snapshot().body).toBe(before)
  },
)

/** A reply in which the panel has opened by itself, and the user has written below it. */
const writeReply = async () => {
  // Has to be on before the composer tries to open the panel. fireAutoReplyOpenOnce uses up its
  // only attempt even when the preference is off, so switching it on later would open nothing.
  applyConfirmed({ aiWriteAutoOpenOnReply: true })
  const originMail = exampleEmail('m', 0, { accountId: ACCOUNT.id, htmlBody: '<p>Hello</p>' })
  // The body is empty here. The "Hello" that openMessage waits for comes from the quoted mail.
  const { api } = await openMessage('', { mode: 'reply', originMail })
  await expect.element(panel).toBeVisible()
  // No click is needed before typing: a panel that opens by itself leaves the focus in the text
  // and puts the caret on the line below.
  await userEvent.keyboard('A wrong answer.')
  // Editable text can hold typed spaces as no-break spaces, so they are made plain before the
  // patterns are matched.
  const readText = () => {
    const { body } = new DOMParser().parseFromString(api().snapshot().body, 'text/html')
    return body.textContent.replaceAll('\u00a0', ' ')
  }
  return { api, readText }
}

// The first four rows select everything, so the quote goes as well and the anchored patterns allow
// no "From:". In the last two the quote stays: Control and Home puts "Dear Lucy, " before the old
// sentence, and with Shift only that sentence is selected and becomes "Fine".
test.for([
  ['{Control>}a{/Control}The right one', /^The right one$/],
  ['{Control>}a{/Control}{Delete}', /^$/],
  ['{Control>}a{/Control}{Backspace}', /^$/],
  ['{Control>}ax{/Control}', /^$/],
  ['{Control>}{Home}{/Control}Dear Lucy, ', /^Dear Lucy, A wrong answer\.From:/],
  ['{Control>}{Shift>}{Home}{/Shift}{/Control}Fine', /^FineFrom:/],
] as const)(
  'below the panel that has opened above an answer, %s reaches all of the text',
  async ([keys, text]) => {
    const { readText } = await writeReply()
    await userEvent.keyboard(keys)
    await expect.poll(readText).toMatch(text)
    await expect.element(panel).toBeVisible()
  },
)

test('below the panel what the menu of the application selects as a whole is replaced as a whole', async () => {
  const { readText } = await writeReply()
  // This selects everything without a key press, so a handler for Control and A has no part in it.
  // The poll then makes sure that the selection holds the user's text before the typing replaces
  // it.
  document.execCommand('selectAll')
  await expect.poll(() => getSelection()?.toString()).toContain('A wrong answer.')
  await userEvent.keyboard('The right one')
  expect(readText()).toBe('The right one')
})

test('below the panel Backspace removes only the line above the quote, and undo restores it', async () => {
  const { api } = await writeReply()
  const before = api().snapshot().body
  // The caret stands before the first letter of the quote. Backspace may take the border above it,
  // but the comparison without tags shows that no letter is lost or moved.
  getSelection()?.collapse(editor.getByText('From:').element().firstChild, 0)
  await userEvent.keyboard('{Backspace}')
  const { body } = api().snapshot()
  expect(body).not.toContain('border-top')
  expect(body.replace(/<[^>]*>/g, '')).toBe(before.replace(/<[^>]*>/g, ''))
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(api().snapshot().body).toBe(before)
})

/**
 * Browsers report a changed selection later, not during the call. The listener is added before the
 * caret moves, and the wait lets code that follows the selection see this caret before the test
 * goes on.
 */
const putCaret = async (element: Element | null) => {
  const isNoticed = new Promise(resolve =>
    document.addEventListener('selectionchange', resolve, { once: true }),
  )
  getSelection()?.collapse(element, 0)
  await isNoticed
}

/**
 * The click takes the focus out of the text, and the paste is then sent straight to the editor.
 * The upload in the bridge never finishes, so the wait is for the image in the text and not for a
 * stored file.
 */
const pastePhotoIntoPrompt = async () => {
  await userEvent.click(prompt)
  const clipboardData = new DataTransfer()
  clipboardData.items.add(new File(['x'], 'photo.png', { type: 'image/png' }))
  editor.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
  await expect.poll(() => editor.element().querySelector('img')).not.toBeNull()
}

// "recipients" matches neither condition below, so that case sets no caret in the message at all.
// In "answer" the caret stands in the very text that Discard removes, and the photo has to survive
// even there.
test.for(['empty line', 'answer', 'recipients'])(
  'a photo that is attached while an answer waits stays when that is discarded: the caret was in the %s',
  async place => {
    const { api, answer } = await openMessage('<div><br></div><p>Hello</p>')
    if (place === 'empty line') await putCaret(editor.element().firstElementChild)
    api().openAiWrite('shortcut')
    await expect.element(prompt).toHaveFocus()
    await answer('Say', '<p>Friday</p>')
    if (place === 'answer') await putCaret(editor.element().querySelector('[id^=ai-generated] p'))
    await pastePhotoIntoPrompt()
    await panel.getByRole('button', { name: 'Discard' }).click()
    await expect.element(editor).not.toHaveTextContent('Friday')
    expect(editor.element().querySelector('img')).not.toBeNull()
    expect(api().snapshot().attachments).toHaveLength(1)
  },
)

test('an answer keeps its paragraphs when it is accepted below a photo that was attached while it waited', async () => {
  const { api, answer } = await openMessage('<p>Hello</p>')
  // Offset 0 of the editor itself is before the first paragraph. This is why the accepted
  // paragraphs are expected above "Hello".
  await putCaret(editor.element())
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  await answer('Say', '<p>Friday</p><p>Monday</p>')
  await pastePhotoIntoPrompt()
  await panel.getByRole('button', { name: 'Accept' }).click()
  await expect.element(panel).not.toBeInTheDocument()
  const paragraphs = [...editor.element().querySelectorAll('p')].map(({ textContent }) => textContent)
  expect(paragraphs).toEqual(['Friday', 'Monday', 'Hello'])
  expect(editor.element().querySelector('img')).not.toBeNull()
})

test('a key that sends too early leaves the panel open, and the answer that waits', async () => {
  const { api, answer } = await openMessage('<p>Hello</p>')
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  await api().send()
  // query looks once and does not wait, so a panel about to close would still be found. The tick
  // gives Vue the update in which it would disappear.
  await nextTick()
  expect(panel.query()).not.toBeNull()
  await answer('Say', '<p>Friday</p>')
  await api().send()
  await nextTick()
  expect(panel.getByRole('button', { name: 'Accept' }).query()).not.toBeNull()
})

test('beside a Hebrew text the panel stays in the direction of the UI', async () => {
  const { api } = await openMessage('<p>שלום, Hello</p>')
  api().openAiWrite('shortcut')
  await expect.element(panel).toBeVisible()
  const directions = [editor, panel].map(part => getComputedStyle(part.element()).direction)
  expect(directions).toEqual(['rtl', 'ltr'])
})

// Each row is both the name of the helper to call and the choice of protocol, so the streamed
// answer and the proposal go through the same checks.
test.for(['answer', 'propose'] as const)(
  'beside a Hebrew text an English one of the assistant reads from left to right: %s',
  async way => {
    applyConfirmed({ aiWriteV2Effective: way === 'propose' })
    onTestFinished(() => applyConfirmed({ aiWriteV2Effective: false }))
    const message = await openMessage('<p>שלום, Hello</p>')
    message.api().openAiWrite('shortcut')
    await expect.element(prompt).toHaveFocus()
    await message[way]('Say', '<p>Dear Ben,</p>')
    const text = editor.element().querySelector('[id^=ai-generated] p:last-child')
    expect(text && getComputedStyle(text).direction).toBe('ltr')
  },
)

test('the keys of undo leave an accepted proposal alone while the panel is open, and so its undo button', async () => {
  applyConfirmed({ aiWriteV2Effective: true })
  onTestFinished(() => applyConfirmed({ aiWriteV2Effective: false }))
  const { api, propose } = await openMessage('<p>Hello</p>')
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  await propose('Say', '<p>Dear Ben,</p>')
  await panel.getByRole('button', { name: 'Accept' }).click()
  // Lists the labels of all toasts, so the comparison with a single "Undo" also fails if a second
  // toast appears or the first one goes.
  const offer = () => useAppToast().toasts.value.map(({ action }) => action?.label)
  await expect.poll(offer).toEqual(['Undo'])
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  editor.element().focus()
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(api().snapshot().body).toContain('Dear Ben,')
  expect(offer()).toEqual(['Undo'])
})

test('a proposal also replaces what was written in the block of the signature', async () => {
  applyConfirmed({ aiWriteV2Effective: true })
  onTestFinished(() => applyConfirmed({ aiWriteV2Effective: false }))
  // Only "Ada" belongs to the signature that is stored below. "See you" and "Bring cake" are the
  // user's words inside its block, so accepting has to replace them with "Hello" and keep "Ada".
  const written = '<div id="vedovud-signature"><p>See you</p><p>Ada</p><p>Bring cake</p></div>'
  const { api, propose } = await openMessage(`<p>Hello</p>${written}`)
  const signature = { id: 'own', name: 'Own', content: '<p>Ada</p>' }
  useSignatures().signatures = [signature as Signature]
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  await propose('More formal', '<p>Dear all</p>')
  await panel.getByRole('button', { name: 'Accept' }).click()
  await expect.element(panel).not.toBeInTheDocument()
  expect(editor.element().textContent).toBe('Dear allAda')
})

test('in a narrow cell of a table the panel has room for the prompt', async () => {
  const { api } = await openMessage('<table><tbody><tr><td>Hello</td><td>1</td></tr></tbody></table>')
  getSelection()?.collapse(editor.element().querySelector('td')?.firstChild ?? null, 5)
  api().openAiWrite('shortcut')
  await expect.poll(() => prompt.element().clientWidth).toBeGreaterThan(300)
})

test('asking for the open panel moves the focus to its field', async () => {
  const { api } = await openMessage('<p>Hello</p>')
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  editor.element().focus()
  // Without this check the last expectation could pass on the focus left from the first opening.
  // The second call finds the panel open and only shows its prompt, without capturing a new range.
  await expect.element(prompt).not.toHaveFocus()
  api().openAiWrite()
  await expect.element(prompt).toHaveFocus()
})

test('the text around the panel can be formatted until an answer stands in it', async () => {
  const { api, answer } = await openMessage('<p>Hello</p><p>World</p>')
  const bold = page.getByRole('button', { name: /^Bold/ })
  // Bold can be written as an element or as a style, so both are searched. The later check joins
  // the texts because a selection across two paragraphs gives more than one mark.
  const boldTexts = () => {
    const { body } = new DOMParser().parseFromString(api().snapshot().body, 'text/html')
    return [...body.querySelectorAll<HTMLElement>('b, [style*="bold"]')].map(mark => mark.textContent)
  }
  getSelection()?.collapse(editor.element().firstChild?.firstChild ?? null, 5)
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  editor.element().focus()
  getSelection()?.selectAllChildren(editor.element().lastChild as Node)
  await userEvent.click(bold)
  expect(boldTexts()).toEqual(['World'])
  await answer('Say', '<p>Friday</p>')
  await expect.element(bold).toBeDisabled()
  await userEvent.click(panel.getByRole('button', { name: 'Discard' }))
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  editor.element().focus()
  // Now the selection spans the panel too. Formatting it closes the unused panel, whereas "World"
  // alone could be made bold beside it.
  document.execCommand('selectAll')
  await userEvent.click(bold)
  expect(boldTexts().join('')).toBe('HelloWorld')
  await expect.element(panel).not.toBeInTheDocument()
})

/** Opens the panel on the first line and selects the second word below it. */
const writeBelowPanel = async (second = '<p>World</p>') => {
  const { api } = await openMessage(`<p>Hello</p>${second}`)
  getSelection()?.collapse(editor.element().firstChild?.firstChild ?? null, 5)
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  // The focus has to come before the selection. The composer's focus listener moves a caret that
  // is absent or inside the panel, and could otherwise undo the choice of the last block.
  editor.element().focus()
  getSelection()?.selectAllChildren(editor.element().lastChild as Node)
  return api
}

test('a word below the panel can become a link, which can be changed', async () => {
  const api = await writeBelowPanel()
  await userEvent.click(page.getByRole('button', { name: 'Insert link' }))
  const card = page.getByRole('dialog', { name: 'Insert link' })
  await expect.element(card).toBeVisible()
  await userEvent.keyboard('a.test{Enter}')
  await expect.element(card).not.toBeInTheDocument()
  expect(api().snapshot().body).toContain('<a href="https://a.test">World</a>')
  const link = editor.getByRole('link', { name: 'World' }).element()
  // The position is measured in the viewport, so the link is scrolled into view first. Two pixels
  // are added to each side so that the point lies inside the link and not on its edge.
  link.scrollIntoView()
  const { x, y } = link.getBoundingClientRect()
  Reflect.get(window, '__vedovudComposeLinkMenuAction')('edit', x + 2, y + 2)
  await expect.element(page.getByRole('dialog', { name: 'Edit link' })).toBeVisible()
  await expect.element(panel).toBeVisible()
})

test('below the panel an address becomes a link, and a person can be mentioned', async () => {
  const api = await writeBelowPanel()
  getSelection()?.collapseToEnd()
  await userEvent.keyboard(' www.x.test @gma')
  await expect.element(page.getByRole('option').filter({ hasText: 'Ada' })).toBeVisible()
  await userEvent.keyboard('{Enter}')
  const { body } = api().snapshot()
  expect(body).toContain('<a href="https://www.x.test"')
  expect(body).toContain('<a href="mailto:gmail@mail.test">@Ada</a>')
  await expect.element(panel).toBeVisible()
})

test('below the panel Tab still moves to the next cell of a table', async () => {
  const api = await writeBelowPanel('<table><tbody><tr><td>One</td><td>Two</td></tr></tbody></table>')
  getSelection()?.collapse(editor.getByText('One').element().firstChild, 3)
  await userEvent.keyboard('{Tab}Next')
  expect(api().snapshot().body).toMatch(/One<\/td><td>.*Next/)
  await expect.element(panel).toBeVisible()
})

test('what was copied beside the panel is pasted without it, and stays when the panel closes', async () => {
  const { api, answer } = await openMessage('<p>Hello</p><p>World</p>')
  getSelection()?.collapse(editor.element().firstChild?.firstChild ?? null, 2)
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  await answer('Say', '<p>Friday</p>')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', editor.element().innerHTML)
  editor.element().focus()
  getSelection()?.collapse(editor.element().lastElementChild?.firstChild ?? null, 5)
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  editor.element().dispatchEvent(event)
  await panel.getByRole('button', { name: 'Discard' }).click()
  await expect.element(panel).not.toBeInTheDocument()
  // The caret at offset 2 parted "Hello" into "He" and "llo" with "Friday" between them. Discard
  // rejoins the original, while the copy pasted after "World" keeps "He", "Friday", "llo" and
  // "World" as ordinary text.
  expect(editor.element().textContent).toBe('HelloWorldHeFridaylloWorld')
  expect(api().snapshot().body).not.toMatch(/data-ai|ai-generated/)
})

test('undo restores the texts that accepted answers have replaced, also after more was written', async () => {
  const { api, answer } = await openMessage('<p>Hello</p><p>World</p>')
  const before = api().snapshot().body
  const text = () => editor.element().textContent
  for (const day of ['Friday', 'Monday']) {
    // The second paragraph is selected in each round, so "World" becomes "Friday" and that becomes
    // "Monday". Undo then has to go back through both, one answer at a time.
    getSelection()?.selectAllChildren(editor.element().children[1] as Element)
    api().openAiWrite('shortcut')
    await expect.element(prompt).toHaveFocus()
    await answer(day, `<p>${day}</p>`)
    await panel.getByRole('button', { name: 'Accept' }).click()
    await expect.element(panel).not.toBeInTheDocument()
  }
  editor.element().focus()
  getSelection()?.selectAllChildren(editor.element())
  getSelection()?.collapseToEnd()
  // The first undo takes only the typed "s". Two more go back to "Friday" and to the start, and
  // the two redos at the end reach "Monday" without the "s".
  await userEvent.keyboard('s{Control>}z{/Control}')
  expect(text()).toBe('HelloMonday')
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(text()).toBe('HelloFriday')
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(api().snapshot().body).toBe(before)
  await userEvent.keyboard('{Control>}{Shift>}zz{/Shift}{/Control}')
  expect(text()).toBe('HelloMonday')
})

test('the hint on an empty line moves up with it when an undo takes an accepted answer away', async () => {
  const { api, answer } = await openMessage('<div><br></div><div><br></div><p>Hello</p>')
  editor.element().focus()
  getSelection()?.collapse(editor.element().firstElementChild, 0)
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  await answer('Days', '<p>Friday</p><p>Monday</p><p>Tuesday</p>')
  await panel.getByRole('button', { name: 'Accept' }).click()
  await expect.element(panel).not.toBeInTheDocument()
  const hint = page.getByText('Press Space to write with the assistant')
  await userEvent.keyboard('a{Control>}z{/Control}')
  await expect.element(hint).toBeVisible()
  await userEvent.keyboard('{Control>}z{/Control}')
  // With the answer gone, the empty line of the hint is the second child again. Fewer than 9
  // pixels allow a small offset, but not a hint left three paragraphs too low.
  const distance = () => {
    const [, line] = editor.element().children
    return Math.abs(hint.element().getBoundingClientRect().top - (line?.getBoundingClientRect().top ?? 0))
  }
  await expect.poll(distance).toBeLessThan(9)
})

test.for(['Discard', 'Accept'])('an undo beside a proposal and a redo after "%s" mix no texts', async end => {
  applyConfirmed({ aiWriteV2Effective: true })
  onTestFinished(() => applyConfirmed({ aiWriteV2Effective: false }))
  const { api, propose } = await openMessage('<p>Hello</p>')
  getSelection()?.collapse(editor.element().firstElementChild?.firstChild ?? null, 5)
  editor.element().focus()
  // The left arrow puts the caret before the last letter, so the panel opens between "yo" and "u".
  // After Discard the text must read "See you" in one piece again.
  await userEvent.keyboard(' Ida{Enter}See you{ArrowLeft}')
  api().openAiWrite('shortcut')
  await expect.element(prompt).toHaveFocus()
  const typed = api().snapshot().body
  // Two undos and a redo with the focus in the empty prompt must not reach the sentences just
  // typed in the message.
  await userEvent.keyboard('{Control>}zz{Shift>}z{/Shift}{/Control}')
  expect(api().snapshot().body).toBe(typed)
  await propose('Shorter', '<p>Hi</p>')
  // The browser has a single history for the panel and the message.
  await userEvent.keyboard('{Control>}zz{/Control}')
  editor.element().focus()
  await userEvent.keyboard('{Control>}z{/Control}')
  await panel.getByRole('button', { name: end }).click()
  await expect.element(panel).not.toBeInTheDocument()
  const text = editor.element().textContent
  expect(text).toContain(end === 'Accept' ? 'Hi' : 'Hello IdaSee you')
  editor.element().focus()
  // As many redos as undos have to end at the same text. A step that had stored the panel or half
  // of the proposal would show up here as a difference.
  await userEvent.keyboard('{Control>}zzz{Shift>}zzz{/Shift}{/Control}')
  expect(editor.element().textContent).toBe(text)
})
