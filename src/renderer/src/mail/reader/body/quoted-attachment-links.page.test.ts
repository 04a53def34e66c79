/*
 * Checks which file names in quoted attachment rows become links, and that the address of a link
 * can be read back into its three ids. The samples are raw HTML, partly with unclosed tags, as
 * everything outside the links has to stay as it was written.
 */
import { expect, it } from 'vitest'
import { parseInertBody } from '#renderer/core/html/dom-access.ts'
import { linkQuotedAttachments, parseQuotedAttachmentHref } from './quoted-attachment-links.ts'

/**
 * The slash, colon and `ü` in the id would break or change the link's path if they were not
 * encoded.
 */
const file = (filename: string, id = filename) => ({ messageId: 'imap:1/ü', attachment: { id, filename } })
/**
 * Two files share the name `a.png`, and `new.txt` has an empty id, so neither name can be linked.
 */
const FILES = [
  file('plan.pdf'),
  file('old plan.pdf'),
  file('R&D.xlsx'),
  file('a.png', '1'),
  file('a.png', '2'),
  file('new.txt', ''),
]

// Each row has the HTML, the result with links written as `[name]`, and the number of unresolved
// names. `null` stands for unchanged HTML.
it.each([
  [
    '<p><b>Attachments:</b> old plan.pdf (2 KB); R&amp;D.xlsx</p>',
    '<p><b>Attachments:</b> [old plan.pdf] (2 KB); [R&amp;D.xlsx]</p>',
    0,
  ],
  [
    '<tr><td>附件：<td>pl&#x61;n.pdf、a.png、new.txt</tr>plan.pdf',
    '<tr><td>附件：<td>[pl&#x61;n.pdf]、a.png、new.txt</tr>plan.pdf',
    2,
  ],
  [
    '<p>Pièces jointes&nbsp;: &nope; plan.pdf<br>plan.pdf',
    '<p>Pièces jointes&nbsp;: &nope; [plan.pdf]<br>plan.pdf',
    0,
  ],
  ['<p>Anlagen: <a href=x>plan.pdf</a> myplan.pdf plan.pdf.exe', null, 2],
  ['<p title="> Attachments: plan.pdf ">a<!-- Attachments: plan.pdf -->', null, 0],
  ['Attachments: plan.pdf', null, 0],
])('links the files of %s', (html, expected, unresolvedCount) => {
  const result = linkQuotedAttachments(html, FILES, 'open')
  expect(result.html.replace(/<a href="vedovud[^>]*>(.*?)<\/a>/g, '[$1]')).toBe(expected ?? html)
  expect(result.unresolvedCount).toBe(unresolvedCount)
})

it('lists a file once however often it is named, and its link leads back to it', () => {
  const result = linkQuotedAttachments(
    '<p>Attachments: R&amp;D.xlsx<p>Вложения: plan.pdf, R&amp;D.xlsx',
    FILES,
    'o/"1',
  )
  const anchors = [...parseInertBody(result.html).querySelectorAll('a')]
  // `R&D.xlsx` is linked first, so it gets index 0 although it comes later in `FILES`.
  expect(result).toMatchObject({ links: [FILES[2], FILES[0]], labelCount: 2 })
  expect(anchors.map(anchor => anchor.dataset.vdvThreadFile)).toEqual(['0', '1', '0'])
  expect(parseQuotedAttachmentHref(anchors[0]?.getAttribute('href') ?? '')).toEqual({
    openMessageId: 'o/"1',
    messageId: 'imap:1/ü',
    attachmentId: 'R&D.xlsx',
  })
})

// These have an empty part, a fourth part and a malformed escape.
it.each(['a//c', 'a/b/c/d', 'a/b/%'])('takes %s for no link to a file', path => {
  expect(parseQuotedAttachmentHref(`vedovud-thread-file:${path}`)).toBeNull()
})
