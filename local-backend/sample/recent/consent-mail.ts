// A conversation whose answer quotes as office mail programs do: below a header that also lists the
// attachments.

import { GRACE, TOM } from './people.ts'
import type { Script } from './script.ts'

/**
 * Used for the thread and again inside the quoted header, so that the quotation matches the
 * message it refers to.
 */
const SUBJECT = 'Planning consent for the boathouse'
/**
 * The name in the quoted header has to equal that of the file attached to the first letter.
 */
const NOTICE = 'Decision notice.pdf'
const NEWS = ['Approved, with one condition: the swallows keep their beam. The letter is attached.', 'Grace']
/**
 * These paragraphs go into the HTML unescaped, so they may not contain `<` or a bare `&`.
 */
const ANSWER = [
  'Then the beam stays, and the birds get the best seat in the house. Page 2 of the notice also wants the colour of the doors.',
  'Tom',
]

/**
 * The header's address is wrapped in `&lt;` and `&gt;`, since bare angle brackets would be read as
 * a tag and vanish. `toHtml` is defined further down, which works because it is first called after
 * the module has loaded.
 */
export const createConsentMail = (): Script => {
  const header = [
    ['From', `${GRACE.name} &lt;${GRACE.address}&gt;`],
    ['Subject', SUBJECT],
    ['Attachments', NOTICE],
  ]
  const html = `<div style="font-family:Calibri,sans-serif">${toHtml(ANSWER)}
<div style="border-top:1px solid #e1e1e1;padding-top:3pt"><p>
${header.map(([name, value]) => `<b>${name}:</b> ${value}`).join('<br>\n')}</p></div>
${toHtml(NEWS)}</div>`
  // The plain text carries the same answer and quotation, divided by a marker line instead of a
  // border.
  const written = { html, text: [...ANSWER, '-----Original message-----', ...NEWS].join('\n\n') }
  return {
    subject: SUBJECT,
    letters: [
      { from: GRACE, hoursAgo: 74.3, text: NEWS, files: [[NOTICE, 305]] },
      { from: TOM, hoursAgo: 73.6, text: ANSWER, written },
    ],
  }
}

const toHtml = (paragraphs: readonly string[]): string =>
  paragraphs.map(paragraph => `<p>${paragraph}</p>`).join('\n')
