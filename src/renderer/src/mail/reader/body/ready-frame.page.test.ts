/*
 * Checks that a new message is drawn into the frame that was prepared while the first one was
 * shown.
 */
import { expect, test } from 'vitest'
import { h, nextTick, ref } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import EmailBodyFrame from '../../email-body-frame.vue'

test('the next message shows at once, without another load of a frame', async () => {
  const textBody = ref('One')
  showComponent({ render: () => h(EmailBodyFrame, { textBody: textBody.value }) })
  const shownDocument = () => document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument
  await expect.poll(() => shownDocument()?.body.textContent).toBe('One')
  const findReady = () => document.querySelector<HTMLIFrameElement>('iframe[hidden]')?.contentDocument
  // A new frame begins with `about:blank`, which can be complete too, so check the address before
  // `readyState`.
  await expect.poll(() => findReady()?.URL).toBe('about:srcdoc')
  await expect.poll(() => findReady()?.readyState).toBe('complete')

  const first = shownDocument()
  textBody.value = 'Two'
  // A single tick leaves no time for a frame to load.
  await nextTick()
  expect(shownDocument()?.body.textContent).toBe('Two')
  expect(shownDocument()).not.toBe(first)
})
