import { expect, onTestFinished, test } from 'vitest'
import { findBodyMentionTrigger, MAX_QUERY_LEN, mentionTriggerRange } from './mention-trigger.ts'

/** The bar is the caret. */
const findTrigger = (html: string) => {
  const body = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => body.remove())
  body.innerHTML = html
  const text = document.createTreeWalker(body, NodeFilter.SHOW_TEXT).nextNode() as Text
  const caret = text.data.indexOf('|')
  text.deleteData(caret, 1)
  getSelection()?.collapse(text, caret)
  return findBodyMentionTrigger(body, getSelection())
}

test.each([
  ['@|', '@'],
  ['Hi&nbsp;@mi|ra and', '@mira'],
  ['@mi|ra@x.test', '@mira'],
  ['mira@x|', null],
  ['@mira |', null],
  ['|@mira', null],
  ['mira|', null],
  ['<a href="#"><b>@mi|</b></a>', null],
  [`@|${'a'.repeat(MAX_QUERY_LEN + 1)}`, null],
])('%s mentions %s', (html, covered) => {
  const trigger = findTrigger(html)
  expect(trigger && mentionTriggerRange(trigger).toString()).toBe(covered)
})

test('the range of a mention ends with a text that has become shorter', () => {
  const trigger = findTrigger('Hi @mira|')
  trigger?.node.deleteData(5, 3)
  expect(trigger && mentionTriggerRange(trigger).toString()).toBe('@m')
})
