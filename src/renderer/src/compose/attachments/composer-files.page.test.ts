/*
 * Mounts the inline composer in a browser page over a mail bridge with fixed answers, and checks
 * what the user sees as well as what snapshot() would hand on. The first part pastes, drags and
 * types into the editor and compares the resulting HTML. The second part follows attachments:
 * which files a forward or a draft takes along, and what becomes of them after a save or a change
 * of mailbox. Each test calls showComposer first, since that opens the bridge before the composer
 * is mounted. Paste tests then place the selection themselves, because the result depends on where
 * the caret is.
 */
import { expect, onTestFinished, test } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import type { ThreadAttachmentEntry } from '#renderer/mail/store/email/state.ts'
import type { EmailAttachment } from '#shared/types/email.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { ComposerInputs } from '../composer-context.ts'
import InlineComposer from '../inline-composer.vue'
import { buildForwardHtml } from '../quote-block.ts'
import { composerIsUnedited } from '../unedited-rule.ts'

const GMAIL = exampleAccount('gmail', [])
const STORED = 'https://viriroro.example/api/files/'
/**
 * A locator looks its element up each time it is used, so this one constant serves the composers
 * of all tests.
 */
const editor = page.getByRole('textbox', { name: 'Message', exact: true })

/**
 * The inputs are spread behind the defaults, so a test can replace the mode and the accounts. The
 * height is that of the box around the composer and decides how much room is left for the text.
 */
const showComposer = async (inputs: Partial<ComposerInputs> = {}, height = 560) => {
  const previews = recordCalls()
  openPageBridge({
    mail: {
      searchContacts: () => ({ success: true, data: [] }),
      openAttachmentPreviewWindow: previews.answer,
      // Gives five bytes for a message of the Gmail account and fails for any other account. The
      // message id "unreadable" is how a test asks for a failure.
      fetchAttachmentBytes: ({ accountId, messageId }) =>
        accountId === GMAIL.id && messageId !== 'unreadable'
          ? { success: true, data: { bytes: new Uint8Array(5) } }
          : { success: false, error: { message: 'not_found' } },
      uploadAttachment: ({ filename, fileBytes }) => ({
        success: true,
        data: { storageUrl: `private://${filename}/${fileBytes.byteLength}`, pageUrl: null },
      }),
      uploadInlineImage: ({ filename }) => ({
        success: true,
        data: { fileWrapperUrl: `${STORED}${filename}` },
      }),
    },
  })
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  showComponent(() =>
    h('div', { style: `display: flex; block-size: ${height}px; inline-size: 700px` }, [
      h(InlineComposer, { mode: 'new', accounts: [GMAIL], ...inputs, ref: composer }),
    ]),
  )
  await nextTick()
  // The second tick lets updates that were scheduled during the first one reach the page before a
  // test reads it.
  await nextTick()
  return { composer, previews: previews.calls, snapshot: () => composer.value?.snapshot() }
}

/**
 * Returns true if the composer took the paste over, because dispatchEvent answers false once a
 * handler has prevented the default. A browser inserts nothing by itself for an event made by a
 * script, so all that appears was put there by the composer.
 */
const paste = (data: Readonly<Record<string, string>>): boolean => {
  const clipboardData = new DataTransfer()
  for (const [type, text] of Object.entries(data)) clipboardData.setData(type, text)
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  return !editor.element().dispatchEvent(event)
}

const changeMailbox = async (address: RegExp): Promise<void> => {
  await page.getByRole('button', { name: /^From:/ }).click()
  await page.getByRole('dialog').getByTitle(address).click()
}

/**
 * Selects what is inside the first bold element, not the element itself. Nothing is selected when
 * the message has none.
 */
const selectPlan = (): void => {
  const text = editor.element().querySelector('b')
  if (text) getSelection()?.selectAllChildren(text)
}

// An expected string has to occur somewhere in the editor's HTML, while a pattern allows for
// differences in how a style or a tag is written. The row with the tab shows it turned into three
// hard spaces and a plain one, and the piece of a page shows black on white being dropped as no
// look of its own.
test.each<[what: string, data: Record<string, string>, expected: string | RegExp]>([
  ['an address', { 'text/plain': 'https://a.test/' }, '<a href="https://a.test/"'],
  ['text', { 'text/plain': 'one <b>' }, '<b>plan</b>one &lt;b&gt;</p>'],
  ['indented text', { 'text/plain': 'if:\n\tgo' }, '&nbsp;&nbsp;&nbsp; go'],
  [
    'a piece of a page',
    {
      'text/html': '<!--StartFragment--><i style="color: #000; background: white">one</i><!--EndFragment-->',
      'text/plain': 'one',
    },
    '<b>plan</b><i>one</i></p>',
  ],
  ['text in another font', { 'text/html': '<i style="font-family: Arial">one</i>' }, /Arial;?">one<\/i>/],
  ['code', { 'text/html': '<pre>\n\nfirst</pre>' }, /<pre[^>]*>\n+first/],
])('%s is pasted behind a text of its own font, in one step of undo', async (_what, data, expected) => {
  await showComposer({
    prefillBody: '<p style="font-family: Georgia; font-size: 20px"><b>plan</b></p>',
  })
  await editor.click()
  const before = editor.element().innerHTML
  selectPlan()
  // Puts the caret behind "plan" but still at the bold text. The expected results have the pasted
  // text after the closing tag, so it must not become bold.
  getSelection()?.collapseToEnd()
  expect(paste(data)).toBe(true)
  expect(editor.element().innerHTML).toMatch(expected)
  // One undo has to bring back exactly the HTML from before. A paste made of several separate
  // edits would leave a part of itself behind.
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(editor.element().innerHTML).toBe(before)
})

test('pasted content of other programs keeps its look and its order, and the user continues to type after it', async () => {
  const { snapshot } = await showComposer({ prefillBody: '<div>Plan:</div><div><br></div>' })
  await editor.click()
  // Moves the caret to the empty line at the end, so that all pieces go below "Plan:".
  await userEvent.keyboard('{Control>}{End}{/Control}')
  // The wrapper is an inline element around a paragraph. If the caret were left at the wrong side
  // of it after a paste, the next piece would land in the wrong order, which the check of the
  // whole text would show.
  const paragraph = (text: string) =>
    `<b style="font-weight:normal" id="docs-internal-guid-1"><p>${text}</p></b>`
  for (const text of ['first', 'second', 'third']) {
    paste({ 'text/html': paragraph(text) })
    await userEvent.keyboard('{Enter}')
  }
  const generator = '<meta name=Generator content="Microsoft Word 15">'
  // The line break inside the paragraph is mere white space in HTML, so it has to arrive as a
  // single blank: "a long paragraph".
  paste({ 'text/html': `<html><head>${generator}</head><body><p>a long\r\nparagraph</p></body></html>` })
  await userEvent.keyboard('{Enter}')
  // The class sets yellow and the later td rule sets no background. The class is more specific and
  // must win despite the order, as it would in a browser.
  const sheet =
    '<style><!-- .xl65 {background:yellow;} td {color:black; border:1px solid red; background:none;} --></style>'
  const table = '<table><tr><td class=xl65>one</td><td style="border:none">two</td></tr></table>'
  paste({ 'text/html': `<html><head>${sheet}</head><body>${table}</body></html>` })
  await userEvent.keyboard('below')

  expect(editor.element().textContent).toBe('Plan:firstsecondthirda long paragraphonetwobelow')
  const [one, two] = editor.element().querySelectorAll('td')
  expect(one && getComputedStyle(one).backgroundColor).toBe('rgb(255, 255, 0)')
  // The first cell gets its border from the style sheet. The second has its own inline "none",
  // which has to stay stronger when the rules are written into the cells.
  expect([one, two].map(cell => cell?.style.borderTopStyle)).toEqual(['solid', 'none'])
  // The sheet's black text is not written into the cell, where it would fix the color whatever the
  // background is.
  expect(two?.style.color).toBe('')
  // The rules must have moved into the cells, as the style element itself does not go into the
  // message.
  expect(snapshot()?.body).not.toContain('<style')
})

// Each row ends with a line break of some kind, and the signature follows directly. The expected
// lines show where the typed "end" goes: on a line of its own after plain text, or right behind
// "two" when the chat's closing break only ended its line.
test.for([
  ['text', { 'text/plain': 'one\ntwo\n\n' }, '<div>Hi one</div><div>two<br><br></div><div>end</div>'],
  ['one line of text', { 'text/plain': 'one\n' }, '<div>Hi one</div><div>end</div>'],
  [
    'a chat',
    { 'text/html': '<b>one</b><br><span>two</span><br>' },
    '<div>Hi&nbsp;<b>one</b></div><div>twoend<br></div>',
  ],
  [
    'a line of the message',
    { 'text/html': '<div>one</div><br class="Apple-interchange-newline">' },
    '<div>Hi one</div><div>end</div>',
  ],
] as const)('what is typed behind %s that was pasted stays out of the signature', async ([, data, lines]) => {
  const signature = '<div id="vedovud-signature"><div>Kind regards</div></div>'
  await showComposer({ prefillBody: `<div>Hi x</div>${signature}` })
  await editor.click()
  const text = editor.element().querySelector('div')?.firstChild as Text
  // Offsets 3 to 4 in "Hi x" are the "x", so the paste replaces it and has to join the text before
  // it.
  getSelection()?.setBaseAndExtent(text, 3, text, 4)
  paste(data)
  await userEvent.keyboard('end')
  // Compares the whole content, so the test also fails if the signature itself was changed or
  // moved.
  expect(editor.element().innerHTML).toBe(lines + signature)
})

test('a link that is moved within the message keeps the color of links at the recipient', async () => {
  const { snapshot } = await showComposer({ prefillBody: '<div>Plan: x</div>' })
  await editor.click()
  const ours = getComputedStyle(document.body).getPropertyValue('--color-text-link')
  // Without this check an undefined variable would give an empty color, and the test would pass
  // without having tried anything.
  expect(ours).not.toBe('')
  const link = (color: string) => `<a href="https://a.test/" style="color: ${color}">one</a>`
  // Both links are pasted at once to show the difference: the editor's own link color is removed,
  // while a color somebody chose, such as red, is kept.
  paste({ 'text/html': `${link(ours)} ${link('red')}` })
  expect(snapshot()?.body).toContain('<a href="https://a.test/">one</a>')
  expect(snapshot()?.body).toContain('red')
})

test('an item of a pasted list becomes a list in the list when it is indented', async () => {
  await showComposer({ prefillBody: '<div><br></div>' })
  await editor.click()
  const item = (text: string) => `<li><p style="line-height: 2">${text}</p></li>`
  // Each item holds nothing but a paragraph, so the paragraph is dissolved and its line height
  // moves to the item. The caret ends up in "two", which is why the button indents that item
  // alone.
  paste({ 'text/html': `<ul>${item('one')}${item('two')}</ul>` })
  await userEvent.click(page.getByRole('button', { name: 'Increase indent' }))
  expect(editor.element().innerHTML).toContain(
    '<ul><li style="line-height: 2;">one</li><ul><li style="line-height: 2;">two</li></ul></ul>',
  )
})

test('a paragraph below the title of a pasted item stays on its own line', async () => {
  await showComposer({ prefillBody: '<div><br></div>' })
  await editor.click()
  // Here the paragraph comes after other text in the item. Dissolving it as in a list of lone
  // paragraphs would run "Step one" and "Call them" together.
  paste({ 'text/html': '<ul><li>Step one<p>Call them</p></li></ul>' })
  expect(editor.element().innerHTML).toContain('<li>Step one<p>Call them</p></li>')
})

test('a text that is dragged in from a dark page leaves its white letters there', async () => {
  const { snapshot } = await showComposer({ prefillBody: '<div>Plan:</div>' })
  const { left, top } = editor.element().getBoundingClientRect()
  const frame = window.frameElement?.getBoundingClientRect()
  // The drag events count from the corner of the outermost page, but the editor may sit in a
  // frame, so the frame's offset is added. The point is on the first line, to the right of
  // "Plan:", and the text is expected right behind that.
  const place = { x: (frame?.left ?? 0) + left + 200, y: (frame?.top ?? 0) + top + 24 }
  const white = '<span style="color: rgb(237, 237, 239)">the <b>bridge</b></span>'
  const data = { items: [{ mimeType: 'text/html', data: white }], dragOperationsMask: 1 }
  // The events are awaited one by one, because a drop only counts after the drag has entered the
  // page and moved over the target.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await cdp().send('Input.dispatchDragEvent', { type, ...place, data })
  await expect.poll(() => snapshot()?.body).toContain('<div>Plan:the <b>bridge</b></div>')
})

test('lines that are joined in the dark theme do not arrive in white letters', async () => {
  // The theme is set on the root element, which outlives the composer. It has to be removed
  // afterwards, or the tests that follow would run in the dark.
  document.documentElement.dataset.theme = 'dark'
  onTestFinished(() => void delete document.documentElement.dataset.theme)
  const { snapshot } = await showComposer({
    prefillBody: '<div style="color: red">Plan</div><div>the bridge</div>',
  })
  await editor.click()
  // Goes to the end, then to the start of the last line, and deletes backwards, which joins it to
  // the red line. The joined text needs a color of its own to stay apart from the red, and in the
  // message that has to be black, not the light one on the screen.
  await userEvent.keyboard('{Control>}{End}{/Control}{Home}{Backspace}')
  await expect.poll(() => snapshot()?.body).toContain('Plan<span style="color: black;">the bridge</span>')
})

test('an address that is pasted over a text becomes its link, and the user continues to type after it', async () => {
  const { snapshot } = await showComposer({ prefillBody: '<p><b>plan</b></p>' })
  await editor.click()
  selectPlan()
  // The clipboard also offers the link as HTML with the text "A". The selected word is kept as the
  // text of the link, and "A" is not used.
  paste({ 'text/plain': 'https://a.test/', 'text/html': '<a href="https://a.test/">A</a>' })
  // The letter has to land behind the link but still inside the bold text.
  await userEvent.keyboard('s')
  expect(snapshot()?.body).toContain('<b><a href="https://a.test/">plan</a>s</b>')
})

test('a link leads where its text says after a part of that was pasted', async () => {
  const { snapshot } = await showComposer({
    prefillBody: '<p><a href="https://a.test/123">https://a.test/123</a></p>',
  })
  await editor.click()
  const text = editor.element().querySelector('a')?.firstChild as Text
  for (const ending of ['Käse', '456']) {
    getSelection()?.setBaseAndExtent(text, 15, text, text.length)
    paste({ 'text/plain': ending })
    expect(snapshot()?.body).toContain(`<a href="https://a.test/${ending}">https://a.test/${ending}</a>`)
  }
  // The next word of a language that has no blanks.
  paste({ 'text/plain': '，谢谢' })
  // The comma of that language and the words behind it are not part of the address, so the link
  // must still lead to the one ending in 456.
  await userEvent.keyboard('!')
  expect(snapshot()?.body).toContain('<a href="https://a.test/456">')
})

test('an address that is pasted into a link leaves the rest of that link linked, and the user continues to type before it', async () => {
  const { snapshot } = await showComposer({
    prefillBody: '<p><a href="https://a.test/">our new page</a></p>',
  })
  await editor.click()
  // "our new " has 8 characters, so the caret stands right before "page".
  getSelection()?.collapse(editor.element().querySelector('a')?.firstChild ?? null, 8)
  paste({ 'text/plain': 'https://b.test/' })
  await userEvent.keyboard('!')
  // Parses the body as a recipient's program would. The three links are the front part, the pasted
  // address and the rest, and the "!" must not have slipped into the last one.
  const received = new DOMParser().parseFromString(snapshot()?.body ?? '', 'text/html')
  expect(Array.from(received.links, link => link.href)).toEqual([
    'https://a.test/',
    'https://b.test/',
    'https://a.test/',
  ])
  expect(received.links[2]?.textContent).toBe('page')
  expect(received.body.textContent).toContain('https://b.test/!page')
})

test('an address that is pasted into a link of an indented line stays in that line', async () => {
  await showComposer({
    prefillBody: '<blockquote><div><a href="https://a.test/">our page</a></div></blockquote>',
  })
  await editor.click()
  getSelection()?.collapse(editor.element().querySelector('a')?.firstChild ?? null, 4)
  paste({ 'text/plain': 'https://b.test/' })
  // The pattern accepts any white space after "our", since a blank at the end of a split text may
  // have become a hard space.
  expect(editor.element().querySelector('blockquote > div')?.textContent).toMatch(
    /^our\shttps:\/\/b\.test\/page$/,
  )
})

test('a picture that is pasted behind a quoted line stays in the quote', async () => {
  await showComposer({ prefillBody: '<blockquote type="cite"><p>Plan</p><p>Yours</p></blockquote>' })
  await editor.click()
  // With an element as the anchor, 1 counts children and not characters: the caret stands behind
  // the whole text "Plan".
  getSelection()?.collapse(editor.element().querySelector('p'), 1)
  paste({ 'text/html': '<img src="data:image/gif;base64,R0lGODlhAQABAAAAACw=">' })
  expect(editor.element().querySelector('blockquote img')).not.toBeNull()
})

test('what follows an address that is pasted into a link stays bold, and in its paragraph', async () => {
  await showComposer({
    prefillBody:
      '<p><b><a href="https://a.test/">our new page</a></b></p><p><a href="https://a.test/">our new<br>page</a></p>',
  })
  await editor.click()
  // The list of links is fixed before the first paste, so the loop visits the two original links
  // and none of the new ones.
  for (const link of editor.element().querySelectorAll('a')) {
    getSelection()?.collapse(link.firstChild, 4)
    paste({ 'text/plain': 'https://b.test/' })
  }
  const paragraphs = [...editor.element().querySelectorAll('p')]
  // Hard spaces are evened out, because only the words and their order matter. In the second
  // paragraph a line break stands between "new" and "page" and adds no text, hence "newpage".
  expect(paragraphs.map(({ textContent }) => textContent.replaceAll('\u00a0', ' '))).toEqual([
    'our https://b.test/new page',
    'our https://b.test/newpage',
  ])
  // Looks for the first text inside the last part of the first paragraph, which is what followed
  // the pasted address. Its computed weight shows whether it is still bold, whichever element
  // makes it so.
  const follower = document.createTreeWalker(
    paragraphs[0]?.lastChild ?? editor.element(),
    NodeFilter.SHOW_TEXT,
  )
  expect(getComputedStyle(follower.nextNode()?.parentElement ?? document.body).fontWeight).toBe('700')
})

test('an address that is pasted over another takes its place', async () => {
  const { snapshot } = await showComposer({ prefillBody: '<p><b>https://old.test/</b></p>' })
  await editor.click()
  // The selected text is an address itself. Linking it would give a text that names one page and
  // leads to another, so here the paste replaces it instead.
  selectPlan()
  paste({ 'text/plain': 'https://a.test/' })
  expect(snapshot()?.body).toContain('>https://a.test/</a>')
  expect(snapshot()?.body).not.toContain('old.test')
})

/**
 * The size of 5 is what the buttons of the files show as "5 B", and tests find them by that.
 */
const file = (id: string, filename: string): EmailAttachment => ({
  ...{ id, filename, size: 5, mimeType: 'text/plain', contentId: null, isInlineFromApi: false },
})

test('a forward shows that a file cannot go along whose id is unknown', async () => {
  // An empty id leaves nothing to fetch the file by.
  const attachments = [file('', 'plan.txt')]
  const originMail = exampleEmail('origin', 0, { accountId: GMAIL.id, attachments })
  await showComposer({ mode: 'forward', originMail })
  await expect.element(page.getByText('Upload failed')).toBeVisible()
})

test('a forward takes files without a name along, and nothing that only makes up the message', async () => {
  // The type doubles as the id, so the expected list can tell which of the nameless parts were
  // taken.
  const unnamed = (mimeType: string): EmailAttachment => ({ ...file(mimeType, ''), mimeType })
  const attachments = ['multipart/mixed', 'text/html', 'application/pdf', 'image/jpeg'].map(unnamed)
  const originMail = exampleEmail('origin', 0, { accountId: GMAIL.id, attachments })
  const { snapshot } = await showComposer({ mode: 'forward', originMail })
  const forward = snapshot()
  expect(forward?.attachments).toMatchObject([
    { originAttachmentId: 'application/pdf', filename: 'attachment', status: 'uploaded' },
    { originAttachmentId: 'image/jpeg', filename: 'attachment', status: 'uploaded' },
  ])
  // Files that the composer took along by itself must not count as a change by the user.
  expect(forward && composerIsUnedited({ ...forward, originMail })).toBe(true)
})

test('a forward also takes along a file with the Content-ID of a picture in the text, but no copy of that', async () => {
  const parts = [file('logo', 'logo.png'), file('copy', 'logo.png'), file('plan', 'plan.pdf')]
  // All three parts share one Content-ID, and the text shows it once. The first part becomes the
  // picture, the second has the same name and is dropped as its copy, and "plan.pdf" has another
  // name and goes along as a normal file.
  const attachments = parts.map(part => ({ ...part, contentId: 'part' }))
  const htmlBody = '<img src="cid:part">'
  const originMail = exampleEmail('origin', 0, { accountId: GMAIL.id, htmlBody, attachments })
  const { snapshot } = await showComposer({ mode: 'forward', originMail })
  const forward = snapshot()
  expect(forward?.attachments).toMatchObject([
    { originAttachmentId: 'logo', isInline: true },
    { originAttachmentId: 'plan', isInline: false },
  ])
  expect(forward && composerIsUnedited({ ...forward, originMail })).toBe(true)
})

test('a forward takes its own files along and offers those of the conversation once', async () => {
  // Describes a file as part of another message of the conversation. The message id is also
  // wrapped in angle brackets to give the id that the composer reports as originRfcMessageId.
  const entry = (attachment: EmailAttachment, messageId: string): ThreadAttachmentEntry => ({
    ...{ attachment, messageId, rfcMessageId: `<${messageId}>`, accountId: GMAIL.id, from: null, date: null },
  })
  const picture = { ...file('p', 'plan.txt'), contentId: 'shown' }
  const originMail = exampleEmail('origin', 0, {
    accountId: GMAIL.id,
    messageId: '<origin>',
    htmlBody: '<img src="cid:shown">',
    // The picture has the name of a file.
    attachments: [picture, file('a', 'plan.txt'), file('copy', 'plan.txt')],
  })
  // File "a" is already attached and not offered again. "b" and "c" have the same name and size
  // and count as one, and the file without an id cannot be attached yet, which makes one offer and
  // one notice.
  const { snapshot } = await showComposer({
    mode: 'forward',
    originMail,
    threadAttachments: [
      entry(file('a', 'plan.txt'), 'origin'),
      entry(file('b', 'notes.txt'), 'other'),
      entry(file('c', 'notes.txt'), 'third'),
      entry(file('', 'later.txt'), 'third'),
    ],
  })
  // Leaves out the picture in the text. It shares its name with a file, which must not keep that
  // file from going along.
  const files = () =>
    snapshot()
      ?.attachments?.filter(({ isInline }) => !isInline)
      .map(file => [file.originMessageId, file.originAttachmentId, file.originRfcMessageId])
  expect(files()).toEqual([['origin', 'a', '<origin>']])
  await expect.element(page.getByText('1 more file is not ready yet')).toBeVisible()
  const offer = page.getByRole('button', { name: 'Attach 1 more file of this conversation' })
  await offer.click()
  await expect.element(offer).not.toBeInTheDocument()
  expect(files()).toEqual([
    ['origin', 'a', '<origin>'],
    ['other', 'b', '<other>'],
  ])

  const chips = page.getByRole('button', { name: /\.txt 5 B$/ })
  chips.first().element().focus()
  // Holds the key down for three repeats and then lets go. Only the first press may remove a file,
  // or keeping the key down a moment too long would clear the whole row.
  await userEvent.keyboard('{Delete>3/}')
  expect(files()).toEqual([['other', 'b', '<other>']])
  const lineCount = editor.element().childElementCount
  // Works without a new focus call, so the focus must have moved to the next file by itself. After
  // the last one it moves to the editor, where the remaining repeats must not delete lines.
  await userEvent.keyboard('{Delete>9/}')
  expect(files()).toEqual([])
  await expect.element(editor).toHaveFocus()
  expect(editor.element().childElementCount).toBe(lineCount)
})

// With the draft's id known, the file is opened as the saved copy in the draft. Without it that
// copy cannot be found, so the file has to be opened from the message it came from.
test.each([
  ['names its draft', 'draft', { id: 'saved', messageId: null }],
  ['does not name its draft', null, { id: 'a', messageId: 'origin' }],
] as const)('a forwarded file still opens after a save if the host %s', async (_, currentEmailId, shown) => {
  const plan = file('a', 'plan.txt')
  const originMail = exampleEmail('origin', 0, { accountId: GMAIL.id, attachments: [plan] })
  const { composer, previews } = await showComposer({ mode: 'forward', originMail, currentEmailId })
  const saved = { ...plan, id: 'saved', storageUrl: null, isInline: false }
  // Stands for the answer to a save: the same file, now with the id it has in the draft.
  composer.value?.applyReconciledAttachments([saved])
  await page.getByRole('button', { name: /plan\.txt 5 B$/ }).click()
  await expect.poll(() => previews).toMatchObject([[{ attachments: [shown] }]])
})

test('a forward without the files of its message shows a notice', async () => {
  // The message says that it has files but lists none, which is how a failed load looks. A message
  // that really has no files must not lead to this notice.
  const originMail = exampleEmail('origin', 0, { accountId: GMAIL.id, attachments: [], hasAttachments: true })
  const html = buildForwardHtml(originMail)
  const initialDraft = { to: [], cc: [], bcc: [], subject: 'Fwd: Plan', html, text: '', isEdited: true }
  const drafted = { mode: 'draft', quoteMode: 'forward', initialDraft } as const
  for (const [index, inputs] of ([{ mode: 'forward' }, drafted] as const).entries()) {
    const { snapshot } = await showComposer({ ...inputs, originMail })
    // The composer of the first round is still on the page in the second, so each round looks for
    // the notice at its own position.
    const told = page.getByRole('alert').nth(index)
    await expect.element(told).toHaveTextContent('The files could not be loaded. Try again.')
    // The server can still take them along.
    expect(snapshot()?.attachments).toBeUndefined()
  }
})

test("a file that was taken out of the agent's forward stays out when its draft is opened again", async () => {
  const originMail = exampleEmail('origin', 0, { accountId: GMAIL.id, attachments: [file('a', 'plan.txt')] })
  // Opens a forward whose draft lists no files. Whether the original files are added then depends
  // on the text and on isEdited.
  const openDraft = async (html: string, isEdited: boolean) => {
    const initialDraft = { to: [], cc: [], bcc: [], subject: 'Fwd: Plan', html, text: '', isEdited }
    const { snapshot } = await showComposer({ mode: 'draft', quoteMode: 'forward', originMail, initialDraft })
    return snapshot()?.attachments?.map(({ filename }) => filename)
  }
  // An unedited draft takes the files along. An edited one that quotes the message had them and
  // lost them, so they stay out. An edited one without the quote never had the chance, so they are
  // added after all.
  expect(await openDraft('<p>See</p>', false)).toEqual(['plan.txt'])
  expect(await openDraft(buildForwardHtml(originMail), true)).toEqual([])
  // This draft was written while the message could not be read.
  expect(await openDraft('<p>See</p>', true)).toEqual(['plan.txt'])
})

test("a file of a received message goes along when the agent's draft changes to another mailbox", async () => {
  const accounts = [GMAIL, exampleAccount('outlook', [])]
  const plan = { name: 'plan.txt', originMessageId: 'received', originAttachmentId: 'a' }
  const people = { to: [], cc: [], bcc: [] }
  const initialDraft = { ...people, subject: '', html: '<p>See</p>', text: '', attachments: [plan] }
  const { snapshot } = await showComposer({ mode: 'draft', accounts, initialDraft })
  await changeMailbox(/outlook@/)
  // The other mailbox cannot refer to a message of this one, so the file has to be fetched and
  // uploaded, and its link to the original message ends.
  const carried = { storageUrl: 'private://plan.txt/5', originMessageId: null, status: 'uploaded' }
  await expect.poll(() => snapshot()?.attachments).toMatchObject([carried])
  await changeMailbox(/gmail@/)
  // Changing back keeps the uploaded copy; the reference to the received message does not return.
  expect(snapshot()?.attachments).toMatchObject([carried])
})

test.for([
  ['goes along', 'received', 1],
  ['that cannot be read does not hold the message up', 'unreadable', 0],
] as const)(
  "a picture in the text %s when the agent's draft changes to another mailbox",
  async ([, originMessageId, count]) => {
    const accounts = [GMAIL, exampleAccount('outlook', [])]
    // The Content-ID is written "Logo@x" here and "logo@x" in the text, so the two have to be
    // matched without regard to case.
    const logo = {
      name: 'logo.png',
      isInline: true,
      contentId: 'Logo@x',
      originMessageId,
      originAttachmentId: 'a',
    }
    const people = { to: [], cc: [], bcc: [] }
    const html = '<p>See <img src="cid:logo@x"></p>'
    const initialDraft = { ...people, subject: '', html, text: '', attachments: [logo] }
    const { snapshot } = await showComposer({ mode: 'draft', accounts, initialDraft })
    await changeMailbox(/outlook@/)
    const carried = { storageUrl: `${STORED}logo.png`, originMessageId: null, status: 'uploaded' }
    // A count of 0 expects an empty list: the picture that could not be read is dropped and does
    // not stay behind as a failed file.
    await expect.poll(() => snapshot()?.attachments ?? []).toMatchObject(Array(count).fill(carried))
    const [picture] = snapshot()?.attachments ?? []
    // The carried picture may have another Content-ID than before, so the text has to name the one
    // it has now.
    if (picture) expect(snapshot()?.body).toContain(`<img src="cid:${picture.contentId}">`)
  },
)

// The file is known only from the draft, so its bytes are read by the draft's id. Naming the draft
// "unreadable" makes that fail, and then the file must stay visible as failed and not vanish.
test.for([
  ['goes along to another mailbox', 'draft', { id: null, storageUrl: 'private://photo.jpg/5' }],
  ['is shown as missing when it cannot be read', 'unreadable', { status: 'failed' }],
] as const)('a file that another device has put into the draft %s', async ([, currentEmailId, expected]) => {
  const accounts = [GMAIL, exampleAccount('outlook', [])]
  const { composer, snapshot } = await showComposer({ accounts, currentEmailId })
  const photo = { id: 'a', filename: 'photo.jpg', mimeType: 'image/jpeg', size: 5, isInline: false }
  // Without a storage address there is no uploaded copy to reuse, which forces the composer to
  // read the file from the draft.
  composer.value?.applyReconciledAttachments([{ ...photo, contentId: null, storageUrl: null }])
  await changeMailbox(/outlook@/)
  await expect.poll(() => snapshot()?.attachments).toMatchObject([expected])
})

test('many recipients and files leave room for the text in a low window', async () => {
  const numbers = Array.from({ length: 30 }, (_, number) => String(number))
  const originMail = exampleEmail('draft', 0, {
    accountId: GMAIL.id,
    to: numbers.map(id => `person${id}@mail.test`),
    attachments: numbers.map(id => file(id, `${id}.txt`)),
  })
  await showComposer({ mode: 'draft', originMail }, 340)
  // Waits for the last of the 30 files, since measuring before they are all in the page would
  // prove nothing.
  await expect.element(page.getByText('29.txt')).toBeInTheDocument()
  // Measures the element around the editor, which is the room the text gets: more than 100 of the
  // 340 pixels have to be left.
  expect(editor.element().parentElement?.clientHeight).toBeGreaterThan(100)
})
