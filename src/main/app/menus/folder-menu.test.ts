/*
 * Opens folder menus on a test window and checks which items are drawn and what the promise gives.
 * The window's push collects each menu in drawn, and an answer goes back with the menuId found
 * there, so both directions of popupWindowMenu and answerWindowMenu are used without a page.
 */
import { expect, test } from 'vitest'
import type { WindowMenu } from '#shared/types/menus.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { popupFolderContextMenu } from './folder-menu.ts'
import { answerWindowMenu } from './window-menu.ts'

const BOTH = { kind: 'folder', canCreate: true, canMarkAllRead: true } as const

const openWindow = () => {
  const { window: silent, emit } = createTestWindow()
  const drawn: WindowMenu[] = []
  // Open menus are looked up by window object, so the popup and its answer must both get this same
  // copy.
  const window = { ...silent, push: (_channel: string, menu: unknown) => void drawn.push(menu as WindowMenu) }
  // An index without a drawn menu sends id 0, which matches no menu because ids start at 1.
  const answer = (index: number, picked: string | null) =>
    answerWindowMenu(window, drawn[index]?.menuId ?? 0, picked)
  return { window, emit, drawn, answer }
}

test.each([
  ['account', true, false, ['newFolder']],
  ['folder', true, true, ['newSubfolder', '—', 'markAllRead']],
  ['folder', false, true, ['markAllRead']],
  ['folder', false, false, undefined],
] as const)('%s, create %s, mark read %s', async (kind, canCreate, canMarkAllRead, labels) => {
  const { window, drawn, answer } = openWindow()
  const picked = popupFolderContextMenu(window, { kind, canCreate, canMarkAllRead })
  const shown = drawn[0]?.items.flatMap(({ separatorBefore, i18nKey }) => [
    ...(separatorBefore ? ['—'] : []),
    i18nKey.replace('main.contextMenu.', ''),
  ])
  expect(shown).toEqual(labels)

  // In the third row a menu is open but has no 'create' item, so the pick becomes null. In the
  // last row nothing was drawn and the promise is already null.
  answer(0, 'create')
  expect(await picked).toBe(canCreate ? 'create' : null)
})

test('a second menu dismisses the first, and takes no answer that was meant for it', async () => {
  const { window, answer } = openWindow()
  const picks = [popupFolderContextMenu(window, BOTH), popupFolderContextMenu(window, BOTH)]
  // By now the second menu is the open one, so this older id is ignored.
  answer(0, 'create')
  answer(1, 'markAllRead')
  expect(await Promise.all(picks)).toEqual([null, 'markAllRead'])
})

test.each(['closed', 'crashed', 'loaded'] as const)(
  'a menu is dismissed when its page has %s',
  async ending => {
    const { window, emit } = openWindow()
    const picked = popupFolderContextMenu(window, BOTH)
    if (ending === 'crashed') emit(ending, 'oom', 1)
    else emit(ending)
    expect(await picked).toBeNull()
  },
)
