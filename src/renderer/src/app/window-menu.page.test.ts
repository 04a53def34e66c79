import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import WindowMenu from './window-menu.vue'

const ITEMS = [
  { action: 'paste', icon: 'paste', i18nKey: 'main.contextMenu.paste' },
  { action: 'word', icon: 'spelling', i18nKey: '', label: '{world}' },
] as const

test('a field keeps its typing while the menu is open, and has the focus before the pick arrives', async () => {
  const heard: unknown[] = []
  const field = () => page.getByRole('textbox')
  const { push } = openPageBridge({
    window: {
      answerMenu: (menuId, picked) => {
        heard.push([menuId, picked, document.activeElement === field().element()])
        return { success: true, data: true }
      },
    },
  })
  const note = (event: Event) => void heard.push(event.type)
  const listeners = { onBlur: note, onFocusout: note, onFocus: note, onMousedown: note }
  showComponent({
    setup: () => () => [h('div', { onMousedown: note }, h('input', listeners)), h(WindowMenu)],
  })
  await userEvent.type(field(), 'Hello')
  heard.length = 0

  push('window', 'onMenuRequested', { menuId: 1, items: ITEMS, place: { x: 120, y: 90 } })
  await expect.element(page.getByRole('menuitem', { name: 'Paste' })).toHaveFocus()
  expect(page.getByRole('menu').element().getBoundingClientRect()).toMatchObject({ x: 120, y: 90 })
  await page.getByRole('menuitem', { name: '{world}' }).click()
  await expect.poll(() => heard).toEqual([[1, 'word', true]])

  push('window', 'onMenuRequested', { menuId: 2, items: ITEMS })
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => heard.at(-1)).toEqual([2, null, true])
  await userEvent.tab()
  expect(heard.slice(2)).toEqual(['blur', 'focusout'])
})
