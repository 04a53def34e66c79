import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import { speak } from '#tests/support/page/speak.ts'
import DraftEndNotice from './draft-end-notice.vue'

test('in an Arabic window the address of a recipient stays between its brackets', async () => {
  await speak('ar-EG')
  const to = 'Tom <tom@x.example>'
  const end = {
    kind: 'sent',
    at: '2026-03-12T10:24:00Z',
    to,
    messageId: null,
    accountId: null,
    email: null,
  } as const
  showComponent(() => h(DraftEndNotice, { end }))
  const text = document.createTreeWalker(page.getByRole('status').element(), NodeFilter.SHOW_TEXT)
  while (text.nextNode() && !text.currentNode.nodeValue?.includes(to));
  const placeOf = (sign: string): number => {
    const range = new Range()
    range.setStart(text.currentNode, text.currentNode.nodeValue?.indexOf(sign) ?? 0)
    range.setEnd(text.currentNode, range.startOffset + 1)
    return range.getBoundingClientRect().left
  }
  const places = ['<', '@', '>'].map(placeOf)
  expect(places.toSorted((one, other) => one - other)).toEqual(places)
})
