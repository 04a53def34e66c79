/*
 * Drives the menu that the window draws itself, with the bridge faked on both sides. A pushed
 * `onMenuRequested` opens a menu with an id and items, and `answerMenu` receives that id with the
 * chosen action, or null when nothing was chosen. The application menu takes one step more: Alt
 * makes the page call `openApplicationMenu`, and the test then pushes the items as the reply.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, ref } from 'vue'
import KeybindingRecorder from '#renderer/settings/shortcuts/key-recorder.vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import WindowMenu from './window-menu.vue'

/**
 * The second label has braces, which a translated message would treat as a placeholder. It has to
 * show unchanged.
 */
const ITEMS = [
  { action: 'paste', icon: 'paste', i18nKey: 'main.contextMenu.paste' },
  { action: 'word', icon: 'spelling', i18nKey: '', label: '{world}' },
] as const

test('a field notices nothing of an open menu, and has the focus again before the choice is sent', async () => {
  const heard: unknown[] = []
  const field = () => page.getByRole('textbox')
  const { push } = openPageBridge({
    window: {
      answerMenu: (menuId, picked) => {
        // The third value tells whether the field had the focus when the answer was sent. An
        // action such as paste needs it there.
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
  // Typing has clicked and focused the field, and those events are not part of the test.
  heard.length = 0

  push('window', 'onMenuRequested', { menuId: 1, items: ITEMS, place: { x: 120, y: 90 } })
  await expect.element(page.getByRole('menuitem', { name: 'Paste' })).toHaveFocus()
  expect(page.getByRole('menu').element().getBoundingClientRect()).toMatchObject({ x: 120, y: 90 })
  await page.getByRole('menuitem', { name: '{world}' }).click()
  // The whole list is compared, so a blur, focus or mousedown noted while the menu was open would
  // fail here.
  await expect.poll(() => heard).toEqual([[1, 'word', true]])

  push('window', 'onMenuRequested', { menuId: 2, items: ITEMS })
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => heard.at(-1)).toEqual([2, null, true])
  await userEvent.tab()
  // The first two entries are the answers. Leaving the field by Tab is heard as usual, so the
  // listeners still work once the menu has closed.
  expect(heard.slice(2)).toEqual(['blur', 'focusout'])
})

test.each([
  ['ltr', '{ArrowRight}'],
  ['rtl', '{ArrowLeft}'],
])('pressing Alt alone opens the application menu, which works by keyboard: %s', async (direction, next) => {
  document.dir = direction
  onTestFinished(() => {
    document.dir = ''
  })
  const heard: unknown[] = []
  const { push } = openPageBridge({
    window: {
      openApplicationMenu: () => {
        heard.push('asked')
        return { success: true, data: true }
      },
      answerMenu: (_menuId, picked) => {
        heard.push(picked)
        return { success: true, data: true }
      },
    },
  })
  showComponent(WindowMenu)
  const focused = () => document.activeElement?.textContent?.trim()
  // Alt with a letter, and Alt while Shift is held, are key combinations and must not ask for the
  // menu.
  await userEvent.keyboard('{Alt>}a{/Alt}{Shift>}{Alt}{/Shift}')
  expect(heard).toEqual([])
  await userEvent.keyboard('{Alt}')
  expect(heard).toEqual(['asked'])

  const item = (action: string, barMenu: string) =>
    ({ action, barMenu, icon: 'paste', i18nKey: '', label: action }) as const
  // `barMenu` groups the items under two titles: Paste under Edit, Minimize and Close under
  // Window. Moving on from Paste therefore leads to Minimize, the first item of the next title.
  const items = [item('Paste', 'Edit'), item('Minimize', 'Window'), item('Close', 'Window')]
  push('window', 'onMenuRequested', { menuId: 1, items })
  await expect.poll(focused).toBe('Paste')
  await userEvent.keyboard(next)
  await expect.poll(focused).toBe('Minimize')
  const [title, menu] = ['menuitem', 'menu'].map(role =>
    page
      .getByRole(role as 'menu', role === 'menu' ? {} : { name: 'Window' })
      .element()
      .getBoundingClientRect(),
  )
  // The open menu lines up with its title at the side where reading starts. `NaN` makes the
  // comparison fail if there is no title to measure.
  const edge = direction === 'rtl' ? 'right' : 'left'
  expect(menu?.[edge]).toBeCloseTo(title?.[edge] ?? NaN, 0)
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await expect.poll(() => heard.at(-1)).toBe('Close')

  push('window', 'onMenuRequested', { menuId: 2, items })
  await page.getByRole('menuitem', { name: 'Window' }).hover()
  await expect.poll(focused).toBe('Minimize')
  // With a menu open, Alt closes it without a choice.
  await userEvent.keyboard('{Alt}')
  await expect.poll(() => heard.at(-1)).toBeNull()
  expect(page.getByRole('menubar').elements()).toEqual([])
})

test('Alt alone opens no menu while the keys of a command are recorded', async () => {
  const asked: string[] = []
  openPageBridge({
    window: {
      openApplicationMenu: () => {
        asked.push('asked')
        return { success: true, data: true }
      },
    },
  })
  const isRecording = ref(true)
  showComponent({
    setup: () => () => [
      h(WindowMenu),
      isRecording.value && h(KeybindingRecorder, { open: true, commandTitle: 'Reply', hasOverride: false }),
    ],
  })
  await userEvent.keyboard('{Alt}')
  expect(asked).toEqual([])
  // The same key must work once the recorder is gone, which shows that the recorder held it back
  // before. The wait lets Vue remove the recorder first.
  isRecording.value = false
  await nextTick()
  await userEvent.keyboard('{Alt}')
  expect(asked).toEqual(['asked'])
})
