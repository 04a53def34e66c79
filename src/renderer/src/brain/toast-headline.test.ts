/*
 * Checks distilSummary with pairs of summary and headline: leading Markdown marks, sentence ends
 * in English and Chinese, and the cut at 120 characters, which must leave neither half an emoji
 * nor spaces before the ellipsis.
 */
import { expect, test } from 'vitest'
import { distilSummary } from './toast-headline.ts'

test.each([
  ['**Learned:** You write short mails. You also like lists.', 'Learned: You write short mails.'],
  ['\n#\n -\n> Close with “Cheers”\nMore', 'Close with “Cheers”'],
  ['- **Tone** is warm', '**Tone** is warm'],
  ['####### Tone', '# Tone'],
  ['Rates rose 3.5 percent at mail.test (again.) Well', 'Rates rose 3.5 percent at mail.test (again.'],
  ['你喜欢简短的邮件。还有列表。', '你喜欢简短的邮件。'],
  ['#\n**\n', '*'],
  ['#\n-\n>>', ''],
  ['a'.repeat(120), 'a'.repeat(120)],
  ['a'.repeat(130), `${'a'.repeat(119)}…`],
  [`${'a'.repeat(116)}  😀😀`, `${'a'.repeat(116)}…`],
])('of %j the toast says %j', (summary, headline) => {
  expect(distilSummary(summary)).toBe(headline)
})
