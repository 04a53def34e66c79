/*
 * Checks that `readAnswer` gives the same result however an answer is cut, and that it removes
 * only what is not part of the message. The first test sends bytes through the text decoder and
 * the tool status decoder, as two pieces. The others call `readAnswer` directly, with whole texts
 * and with every beginning of one text.
 */
import { expect, test } from 'vitest'
import { readAnswer } from './draft-stream.ts'
import { createAiWriteToolStatusDecoder } from './stream-decoding.ts'

test('an answer reads the same wherever the server cuts it', () => {
  const answer =
    '<!--AI_WRITE_TOOL_STATUS {"phase":"running","tools":["search_contacts"]}-->\n<to>Zoë &lt;z@x.example&gt;</to>\n' +
    '<subject>Ça va 🙂?</subject><!-- SUBJECT_UPDATED --><p>Grüße\naus 北京 🙂</p>\n<p>Bis\r\n<b>bald</b></p>'
  const bytes = new TextEncoder().encode(answer)
  const read = (cut: number) => {
    // Both decoders keep state between pieces, so each cut needs new ones. With `stream: true`, a
    // cut inside the four bytes of 🙂 holds them back until the rest comes.
    const letters = new TextDecoder()
    const remarks = createAiWriteToolStatusDecoder(() => {})
    const pieces = [bytes.slice(0, cut), bytes.slice(cut)].map(part =>
      remarks.push(letters.decode(part, { stream: true })),
    )
    return readAnswer([...pieces, remarks.finish()].join(''), true)
  }
  // The cuts at 0 and at the full length make one piece empty.
  for (let cut = 0; cut <= bytes.length; cut++)
    expect(read(cut), `cut at ${cut}`).toEqual({
      question: null,
      metadata: { to: 'Zoë <z@x.example>', subject: 'Ça va 🙂?', subject_updated: 'true' },
      html: '<p>Grüße aus 北京 🙂</p><p>Bis <b>bald</b></p>',
    })
})

test.for([
  ['two\nwords', 'two words'],
  ['<b>two</b>\n  words \n more', '<b>two</b> words more'],
  ['<p>a</p>\n\n<p>b<br>\nc</p>\n', '<p>a</p><p>b<br>c</p>'],
  ['<p>a</p>\n<pre>if b:\n  c\n</pre>\n<p>d</p>', '<p>a</p><pre>if b:\n  c\n</pre><p>d</p>'],
  ['Delegate  <p>a</p>', '<p>a</p>'],
  ['direct\nhi Ida', 'hi Ida'],
  ['Direct flights leave at nine.', 'Direct flights leave at nine.'],
  ['Direct Debit is due on Friday.', 'Direct Debit is due on Friday.'],
  ['Direct <b>flights</b> leave', 'Direct <b>flights</b> leave'],
  ['direct Hi Ida', 'Hi Ida'],
  ['direct<!-- SUBJECT_UPDATED -->', ''],
  ['<REPLY_TYPE>direct</REPLY_TYPE>Directions', 'Directions'],
  ['a direct word<DRAFT_SUGGESTIONS>\n["b"]</DRAFT_SUGGESTIONS>', 'a direct word'],
  ['<subject>1</subject><subject>2</subject>', '<subject>2</subject>'],
] as const)("only the server's own remarks are removed from the text: %s", ([text, expected]) => {
  // "Direct flights" stays because a small letter follows the blank, while "direct Hi Ida" loses
  // its first word because a capital follows.
  expect(readAnswer(text, true).html).toBe(expected)
})

test('parts of an answer that do not belong into the message never show', () => {
  const text = 'Hi<subject>Lunch</subject>'
  const shown = [...text].map((_, index) => readAnswer(text.slice(0, index + 1), false).html)
  // A start tag that is still arriving, as in "Hi<subj", is cut off before comparing. What remains
  // is "Hi" for every beginning but the first, "H".
  expect(shown.filter(html => html.replace(/<[^>]*$/, '') !== 'Hi')).toEqual(['H'])
  // In a whole answer no end tag can follow any more, so the words are kept instead of lost.
  expect(readAnswer('<subject>Lunch, never closed', true).html).toContain('Lunch')
})
