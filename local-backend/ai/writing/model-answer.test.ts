/*
 * Checks how `readModelAnswer` turns a model's answer into HTML, both whole and while it is still
 * arriving. Each row of the table is read once in full and then again cut off after each length,
 * as a stream would deliver it. What is shown early must be a beginning of the final HTML and may
 * not shrink. The last test pins down how much of an unfinished paragraph is shown.
 */
import { expect, test } from 'vitest'
import { readModelAnswer } from './model-answer.ts'

const MAIL = '<p>Dear Ben,</p>\n<p>thank you.</p>'
/**
 * Comes to 309 characters, more than the 220 up to which an unfinished answer without a salutation
 * is held back as a possible preface.
 */
const LONG = 'The plans are ready, and I will bring them with me on Friday. '.repeat(5).trim()

test.each<[name: string, answer: string, html: string]>([
  ['HTML', '<p>Dear <b>Ben</b>,</p>\n<p>a<br>\nb</p>', '<p>Dear <b>Ben</b>,</p>\n<p>a<br>\nb</p>'],
  ['words with a tag', 'I would <b>love</b> to', 'I would <b>love</b> to'],
  ['HTML in a fence', '```html\n<p>Dear <b>`Ben`</b></p>\n```', '<p>Dear <b>`Ben`</b></p>'],
  ['HTML in half a fence', '```html\n<p>Dear Ben</p>', '<p>Dear Ben</p>'],
  ['HTML before half a fence', '<p>Dear Ben</p>\n```', '<p>Dear Ben</p>'],
  [
    'plain text with a list',
    'Dear Ben,\n\nplease bring\n- pens & paper\n- a < b\n\nBest wishes\nAda',
    '<p>Dear Ben,</p>\n<p>please bring</p>\n<ul>\n<li>pens &amp; paper</li>\n<li>a &lt; b</li>\n</ul>\n<p>Best wishes<br>\nAda</p>',
  ],
  [
    'Markdown',
    '**Agenda**\n\n1. *Plans*\n2. Costs\n\nSee you',
    '<p><strong>Agenda</strong></p>\n<ol>\n<li><em>Plans</em></li>\n<li>Costs</li>\n</ol>\n<p>See you</p>',
  ],
  ['long lines', `${LONG}\n${LONG} *now*`, `<p>${LONG}<br>\n${LONG} <em>now</em></p>`],
  [
    'a preface and a fence',
    'Sure, here is your mail:\n\n```\nDear Ben,\n\nthank you.\n```\nGood luck!',
    MAIL,
  ],
  ['a preface and HTML in a fence', `Sure!\n\nHere it is:\n\`\`\`html\n${MAIL}\n\`\`\``, MAIL],
  [
    'code in a mail',
    'Dear Ben,\n\nrun\n```\nnpm i\n```\nAda',
    '<p>Dear Ben,</p>\n<p>run</p>\n<pre><code>npm i\n</code></pre>\n<p>Ada</p>',
  ],
  [
    'a subject and people before plain text',
    '<subject>Plans</subject>\n<cc>a@x.example, b@x.example</cc>\nDear Ben,\n\nthank you.',
    `<subject>Plans</subject>\n<cc>a@x.example, b@x.example</cc>\n${MAIL}`,
  ],
  ['a question', '<clarify>Which *day*?</clarify>', '<clarify>Which *day*?</clarify>'],
])('%s becomes HTML, and what has appeared does not change later', (_, answer, html) => {
  expect(readModelAnswer(answer, true)).toBe(html)
  // Runs from the empty text to the answer without its last character.
  const lengths = Array.from(answer, (_, index) => {
    const part = readModelAnswer(answer.slice(0, index), false)
    expect(html.startsWith(part), part).toBe(true)
    return part.length
  })
  // Equal to its sorted copy only if no part is shorter than the one before.
  expect(lengths).toEqual(lengths.toSorted((one, other) => one - other))
})

test('a paragraph appears word by word', () => {
  // "bri" is held back, because the word may still go on.
  expect(readModelAnswer(`Dear Ben,\n\n${LONG} And I bri`, false)).toBe(`<p>Dear Ben,</p>\n<p>${LONG} And I`)
})
