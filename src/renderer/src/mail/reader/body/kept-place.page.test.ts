import { expect, test } from 'vitest'
import { h, ref } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import EmailBodyFrame from '../../email-body-frame.vue'

test('a long message is where it was after its screen was hidden, and another one begins at its top', async () => {
  const [isHidden, textBody] = [ref(false), ref('one\n'.repeat(500))]
  let shownCount = 0
  const onDocumentShown = () => shownCount++
  showComponent({
    render: () =>
      h('div', { style: { blockSize: '300px', display: isHidden.value ? 'none' : 'block' } }, [
        h(EmailBodyFrame, { textBody: textBody.value, onDocumentShown }),
      ]),
  })
  const frame = () => document.querySelector('iframe')
  const offset = () => frame()?.contentWindow?.scrollY
  const hideForAWhile = async () => {
    isHidden.value = true
    await expect.poll(offset).toBe(0)
    isHidden.value = false
    await expect.poll(() => frame()?.clientHeight).toBe(300)
  }

  await expect.poll(() => shownCount).toBe(1)
  const hasScrolled = new Promise(resolve =>
    frame()?.contentDocument?.addEventListener('scroll', resolve, { once: true }),
  )
  frame()?.contentWindow?.scrollTo(0, 700)
  await hasScrolled
  await hideForAWhile()
  await expect.poll(offset).toBe(700)

  textBody.value = 'two\n'.repeat(500)
  await expect.poll(() => shownCount).toBe(2)
  await hideForAWhile()
  expect(offset()).toBe(0)
})
