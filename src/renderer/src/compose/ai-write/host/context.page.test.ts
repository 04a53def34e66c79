/*
 * Checks in a page what the assistant learns about a message and where an empty line offers it.
 * The first test reads the text around a panel, a saved range or the live selection; the second
 * follows how the files of a reply are merged with those of the answered message. The last two
 * take a caret through both steps of the hint: whether its line is empty, and where that line
 * begins.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { EmailAttachment } from '#shared/types/email.ts'
import { openEditorAtCaret } from '#tests/support/page/editor-at-caret.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { captureRangeIn } from '../../editor/links/links.ts'
import { listAttachmentSources, readCursorContext } from './context.ts'
import { isOnEmptyLine, placeHint } from './empty-line-hint.ts'

test('the assistant gets the text on either side of its panel, or of what is selected', () => {
  const editor = openEditorAtCaret('<p>Hello |</p><div id="panel">Ask</div><p>world</p><p> </p>')
  const panel = editor.querySelector('#panel')
  // The values come in the order in which the result is built: text before, text after, at the
  // end, at the start.
  const words = (anchor: Element | null, range: Range | null) =>
    Object.values(readCursorContext(editor, anchor, range) ?? {})
  // The blank last paragraph adds the space after 'world'. The panel's own 'Ask' is on neither
  // side.
  expect(words(panel, null)).toEqual(['Hello ', 'world ', false, false])
  const selected = document.createRange()
  selected.setStart(editor.firstChild as Node, 0)
  // Offset 2 counts children of the editor, so the range runs from the first paragraph through the
  // panel. Only its end matters to the result, which is why 'Hello Ask' counts as text before.
  selected.setEnd(editor, 2)
  expect(words(null, selected)).toEqual(['Hello Ask', 'world ', false, false])
  // With neither panel nor saved range the live selection decides, and its own text is left out on
  // both sides.
  getSelection()?.selectAllChildren(editor.firstElementChild as Element)
  expect(words(null, null)).toEqual(['', 'Askworld ', false, true])
  getSelection()?.removeAllRanges()
  expect(readCursorContext(editor, null, null)).toBeNull()
})

test('the files of a reply are its own and those of the answered message, each once', () => {
  const [gmail, imap] = [exampleAccount('gmail', []), exampleAccount('imap', [])]
  const part = (id: string): EmailAttachment => ({
    ...{ id, filename: `${id}.pdf`, mimeType: 'application/pdf', size: 1 },
    ...{ contentId: null, isInlineFromApi: false },
  })
  // The message belongs to the gmail account while the reply leaves from the imap one, so c1 is
  // recognised as this message's 'a' only if its reference uses the account of the message.
  const origin = exampleEmail('origin', '2026-03-12T10:24:00Z', {
    accountId: gmail.id,
    attachments: [part('a'), part('b')],
  })
  const file = (fields: Partial<ComposeAttachmentRef>): ComposeAttachmentRef => ({
    ...{ filename: 'f', mimeType: 'text/plain', size: 1 },
    ...fields,
  })
  // In turn: a file taken over from the message, one still uploading, one with a stored copy, one
  // known only by its attachment id, and one with nothing to find it by.
  const attachments = [
    file({ clientId: 'c1', originMessageId: 'origin', originAttachmentId: 'a' }),
    file({ clientId: 'c2', status: 'uploading' }),
    file({ clientId: 'c3', storageUrl: 'https://files.test/1', status: 'uploaded' }),
    file({ id: 'd1' }),
    file({}),
  ]
  // A missing message id joins as an empty string, hence the expected lines that end in a space.
  const describe = (originMail: typeof origin, currentEmailId?: string) =>
    listAttachmentSources(attachments, {
      originMail,
      accounts: [gmail, imap],
      fromAccount: imap,
      currentEmailId,
    }).map(({ id, source, status, message_id }) => [id, source, status, message_id].join(' '))
  // These three come out alike for both kinds of origin. 'd1' does not: only a draft gives it a
  // message id, without which it counts as failed. 'f-4' is made of the file name and the index 4.
  const own = ['c1 original_message ready origin', 'c2 draft pending ', 'c3 draft ready ']
  expect(describe(origin)).toEqual([
    ...own,
    'd1 draft failed ',
    'f-4 draft failed ',
    'original-b original_message ready origin',
  ])
  // A stored draft holds its files itself.
  expect(describe({ ...origin, isDraft: true })).toEqual([
    ...own,
    'd1 draft ready origin',
    'f-4 draft failed ',
  ])
  // The id of the draft changes with each save.
  expect(describe({ ...origin, isDraft: true }, 'saved')).toContain('d1 draft ready saved')
})

// Blanks and zero-width characters leave a line empty; a picture, a table cell or text in a
// neighbouring inline element does not.
test.for([
  ['<p>a</p><p>|<br></p>', true],
  ['<p>a<br>|<br>b</p>', true],
  ['<p>a<br>| \u200b<br>b</p>', true],
  ['<ul><li>a</li><li>|<br></li></ul>', true],
  ['|', true],
  ['<p>a|<br></p>', false],
  ['<p>a<br>|b</p>', false],
  ['<p><b>a</b><i>|</i></p>', false],
  ['<p><img>|</p>', false],
  ['<table><tbody><tr><td>|<br></td></tr></tbody></table>', false],
] as const)('a caret stands on an empty line or not: %s', ([html, expected]) => {
  const editor = openEditorAtCaret(html)
  const caret = captureRangeIn(editor) as Range
  expect(isOnEmptyLine(caret, editor)).toBe(expected)
  const { parentNode, previousSibling } = caret.startContainer
  if (!(parentNode instanceof Element) || caret.startContainer.nodeValue !== '') return
  // After a click, the browser describes the same place by the element, and not by the text.
  const index = previousSibling ? [...parentNode.childNodes].indexOf(previousSibling as ChildNode) + 1 : 0
  // Only earlier siblings count for the index, so it still names the same spot once the text node
  // is gone.
  caret.startContainer.parentNode?.removeChild(caret.startContainer)
  caret.setStart(parentNode, index)
  caret.collapse(true)
  expect(isOnEmptyLine(caret, editor)).toBe(expected)
})

test('the hint begins where the line does, in either direction', () => {
  const area = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => area.remove())
  area.style.cssText = 'position: relative; width: 300px; height: 40px; overflow: auto; line-height: 20px'
  const place = (html: string, dir: string) => {
    const editor = openEditorAtCaret(html)
    editor.dir = dir
    editor.style.paddingInline = '16px'
    area.replaceChildren(editor)
    area.scrollTop = 20
    editor.focus()
    const caret = document.createRange()
    caret.setStart(editor.querySelector('#at') ?? editor, 0)
    return placeHint(caret, area)
  }
  const lines = '<div>a</div><div>b</div><div id="at"><br></div>'
  // Scrolled by 20px, the third line of 20px shows 20px below the top of the area, and 20 + 20
  // gives 40. A precision of -1 accepts any difference below 5px.
  expect(place(lines, 'ltr')).toEqual({ dir: 'ltr', top: expect.closeTo(40, -1), left: 16, right: null })
  expect(place(lines, 'rtl')).toEqual({ dir: 'rtl', top: expect.closeTo(40, -1), left: null, right: 16 })
})
