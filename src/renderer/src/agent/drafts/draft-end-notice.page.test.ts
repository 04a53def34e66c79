/*
 * Mounts the notice in a browser page and checks the rendered result, because the order of
 * characters in right-to-left text shows only in their measured positions.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, ref } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import { speak } from '#tests/support/page/speak.ts'
import DraftEndNotice from './draft-end-notice.vue'

test('in an Arabic window, the address of a recipient stays inside its brackets', async () => {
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
  // The loop needs no body: it stops with currentNode on the text node that holds the whole
  // address, which placeOf then measures.
  while (text.nextNode() && !text.currentNode.nodeValue?.includes(to));
  const placeOf = (sign: string): number => {
    const range = new Range()
    range.setStart(text.currentNode, text.currentNode.nodeValue?.indexOf(sign) ?? 0)
    range.setEnd(text.currentNode, range.startOffset + 1)
    return range.getBoundingClientRect().left
  }
  // Sorting the left edges must change nothing, so no sign may lie further left than the one
  // before it.
  const places = ['<', '@', '>'].map(placeOf)
  expect(places.toSorted((one, other) => one - other)).toEqual(places)
})

test('a scheduled draft whose time has passed no longer says that it will be sent', async () => {
  const at = ref(Date.now() + 60_000)
  // Built anew on each render, so that a change of at reaches the notice as a new prop.
  const end = () => ({ kind: 'scheduled', at: new Date(at.value).toISOString(), actionId: null }) as const
  showComponent(() => h(DraftEndNotice, { end: end() }))
  const announcement = page.getByText('It will be sent on', { exact: false })
  await expect.element(announcement).toBeVisible()
  at.value = Date.now() - 60_000
  await expect.element(announcement).not.toBeInTheDocument()
})
