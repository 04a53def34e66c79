/*
 * Closes a column that was open from the first render, using the keyboard, and checks where the
 * focus lands. The pressed button removes itself, which leaves the focus on the body; `keepFocus`,
 * having waited for that update, then turns to the opener.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { defineComponent, h, ref, useTemplateRef } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useFocusAfterClose } from './focus-after-close.ts'

test('closing a column that was open from the start focuses the button that opens it', async () => {
  const Frame = defineComponent(() => {
    const isOpen = ref(true)
    useFocusAfterClose(() => isOpen.value, useTemplateRef<HTMLElement>('opener'))
    const close = () => {
      isOpen.value = false
    }
    return () => [
      h('button', 'Before'),
      h('button', { ref: 'opener' }, 'Open'),
      isOpen.value && h('button', { onClick: close }, 'Close'),
    ]
  })
  showComponent(Frame)
  ;(page.getByRole('button', { name: 'Close' }).element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('button', { name: 'Open' })).toHaveFocus()
})
