/*
 * Checks where a context menu opens, how it closes, and how keys move through its items, colours
 * and submenus. Most tests right-click on a page that keeps the pointer's position. The menu
 * exists while that position is set, and its request to close clears it. Picked actions and
 * colours go into one list, in the order in which they were chosen.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ContextMenu from './context-menu.vue'
import type { ContextMenuItem } from './context-menu-item.ts'

const swatches = [
  { key: 'rose', hex: '#d9528b', label: 'Rose' },
  { key: 'green', hex: '#10a37f', label: 'Green' },
]
/**
 * One item of each kind that the keys treat differently: a plain one, a disabled one that they
 * skip, and one that unfolds colours.
 */
const items: readonly ContextMenuItem[] = [
  { action: 'copy', icon: 'copy', i18nKey: 'contact.popover.copyAddress' },
  {
    action: 'gone',
    icon: 'trash',
    i18nKey: 'common.ok',
    disabled: true,
    disabledReasonKey: 'common.notConnected',
  },
  {
    action: 'color',
    icon: 'tag',
    i18nKey: 'nav.settings',
    separatorBefore: true,
    colorPicker: { swatches, selectedKey: 'green', showClear: true },
  },
]

/** Shows a page that opens the menu at a right click and hears the keys that the menu does not handle. */
const showPage = (anchor: 'start' | 'end' = 'start') => {
  // Actions arrive as texts and colours as objects, both in the same list, so a test sees their
  // order too.
  const heard: unknown[] = []
  const pointer = ref<{ x: number; y: number }>()
  const close = () => {
    pointer.value = undefined
  }
  showComponent({
    setup: () => () =>
      h(
        'div',
        {
          style: { blockSize: '100vh' },
          onContextmenu: (event: MouseEvent) => {
            // Without this the browser's own menu would open as well.
            event.preventDefault()
            pointer.value = { x: event.clientX, y: event.clientY }
          },
        },
        pointer.value &&
          h(ContextMenu, {
            items,
            anchor,
            ...pointer.value,
            testIdPrefix: 'menu',
            onPick: ({ action }) => heard.push(action),
            onPickColor: color => heard.push(color),
            onClose: close,
          }),
      ),
  })
  return heard
}

/**
 * Presses and releases the right button, then returns the box of the menu for comparing positions.
 */
const rightClick = async (x: number, y: number) => {
  await mouse('press', x, y, { button: 'right' })
  await mouse('release', x, y, { button: 'right' })
  return boxAtRest(() => page.getByRole('menu').element())
}

test('a menu opens at the pointer, and inside the window at its edges', async () => {
  await page.viewport(800, 600)
  showPage()
  expect(await rightClick(100, 80)).toMatchObject({ left: 100, top: 80 })
  await userEvent.keyboard('{Escape}')
  // At (795, 595) the menu has no room to the right or below. It ends 8 pixels from both edges:
  // 800 - 8 = 792 and 600 - 8 = 592.
  expect(await rightClick(795, 595)).toMatchObject({ right: 792, bottom: 592 })
  await mouse('press', 100, 100)
  await mouse('release', 100, 100)
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  await rightClick(100, 80)
  // Tab closes the menu, as the click outside it did before.
  await userEvent.tab()
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
})

test('keys move through the items, and a colour is chosen below its item', async () => {
  const heard = showPage('end')
  // Anchored at its end, the menu has its right edge at the pointer and extends to the left.
  expect(await rightClick(400, 80)).toMatchObject({ right: 400 })
  await expect.element(page.getByTestId('menu-copy')).toHaveFocus()
  await userEvent.keyboard('{ArrowDown}')
  // One press goes from the first item to the third, because the disabled one between them takes
  // no focus.
  await expect.element(page.getByTestId('menu-color')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('menuitemradio', { name: 'Green' })).toBeChecked()
  // The first arrow reaches the choice of no colour, which reports an empty key and hex, and the
  // next one reaches rose. The menu stays open after each colour. Home then returns to the first
  // item, which is picked.
  await userEvent.keyboard('{ArrowDown}{Enter}{ArrowDown}{Enter}{Home}{Enter}')
  expect(heard).toEqual([{ key: '', hex: '' }, { key: 'rose', hex: '#d9528b' }, 'copy'])
  await expect
    .element(page.getByTestId('menu-gone'))
    .toHaveAttribute('title', 'No connection. Check your network and try again.')
})

test('the arrow key opens the submenu of an item, and does nothing on items without one', async () => {
  const picked: string[] = []
  const copy = { action: 'copy', icon: 'copy', i18nKey: 'contact.popover.copyAddress' } as const
  const move = { action: 'move', icon: 'folder', i18nKey: 'titlebar.move', submenu: true } as const
  showComponent({
    render: () =>
      h(ContextMenu, { items: [copy, move], x: 9, y: 9, onPick: ({ action }) => picked.push(action) }),
  })
  await expect.element(page.getByRole('menuitem').first()).toHaveFocus()
  // The first right arrow falls on "copy", which has no submenu, and picks nothing. After the move
  // down, the same key picks "move", and showing the submenu is left to the owner.
  await userEvent.keyboard('{ArrowRight}{ArrowDown}{ArrowRight}')
  expect(picked).toEqual(['move'])
})
