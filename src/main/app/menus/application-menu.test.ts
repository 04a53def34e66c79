/*
 * Tests the menu template with a window that records commands. The window, the shell, the push and
 * the quit all write to one list, `told`, so the tests can compare the order of everything that
 * happened.
 */
import { expect, test } from 'vitest'
import { initMainI18n } from '#main/foundation/translations.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { buildTemplate } from './application-menu.ts'

const openMenu = (options: Readonly<{ platform: NodeJS.Platform; isPackaged: boolean }>) => {
  initMainI18n('en-US')
  const { window, told } = createTestWindow()
  const items = buildTemplate(window, {
    ...options,
    applicationName: 'Vedovud',
    homePage: () => 'https://example.com/',
    shell: { openAddress: async address => void told.push(address) },
    windows: () => [{ ...window, push: (_channel, action) => void told.push(JSON.stringify(action)) }],
    quit: () => told.push('quit'),
  })
  // `Map.groupBy` keeps the order in which the titles first occur, so the order of the menus is
  // checked as well.
  const menus = Map.groupBy(items, ({ barMenu }) => barMenu)
  const shown = [...menus].map(([title, entries]) => {
    // Only items with the application's name have a label, so "About Vedovud" appears as text and
    // the others by their action.
    const words = entries.map(
      ({ action, label, separatorBefore }) => `${separatorBefore ? '| ' : ''}${label ?? action}`,
    )
    return `${title}: ${words.join(' ')}`
  })
  const pick = async (...actions: string[]) => {
    // An action that is not in the menu is skipped, and shows up as a missing entry in the result.
    for (const action of actions) await items.find(item => item.action === action)?.run()
    return told
  }
  return { shown, pick }
}

test('the menus of a build for users, and of a run from source', () => {
  const edit = 'Edit: undo redo | cut copy paste delete | selectAll'
  const others = ['Window: minimize close', 'Help: About Vedovud']
  expect(openMenu({ platform: 'linux', isPackaged: true }).shown).toEqual([edit, ...others])
  expect(openMenu({ platform: 'linux', isPackaged: false }).shown).toEqual([
    edit,
    'View: reload | toggleFullScreen',
    ...others,
  ])
  expect(openMenu({ platform: 'darwin', isPackaged: true }).shown).toEqual([
    'Vedovud: preferences | Quit Vedovud',
    'Edit: undo redo | cut copy paste pasteAndMatchStyle delete selectAll',
    ...others,
  ])
})

test('each item does what it says', async () => {
  // Only a Mac run from source has both the application menu and the View menu.
  const { pick } = openMenu({ platform: 'darwin', isPackaged: false })
  expect(
    await pick('preferences', 'quit', 'delete', 'reload', 'toggleFullScreen', 'minimize', 'about', 'close'),
  ).toEqual([
    '{"kind":"openSettings"}',
    'quit',
    'delete',
    'reload',
    'full screen',
    'minimize',
    'https://example.com/',
    'close',
  ])
})
