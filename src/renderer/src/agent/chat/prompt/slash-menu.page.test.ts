import { beforeEach, expect, test } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, reactive } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { SlashCommand } from './composer-state.ts'
import SlashMenu from './slash-menu.vue'

const skill = (slug: string, group: 'email' | 'other'): SlashCommand => ({
  action: 'skill',
  name: slug,
  slug,
  label: slug,
  sub: '',
  preset: false,
  group,
  prompt: '',
})
const COMMANDS = [
  skill('catch-up', 'email'),
  skill('client-update', 'email'),
  skill('tides', 'other'),
  { action: 'command', name: 'new', label: 'New conversation', sub: '' },
] as const

const menu = page.getByRole('listbox', { name: 'Skills and commands' })
/**
 * The active row is found by its ARIA state, because the focus stays in the text box.
 */
const active = () => document.querySelector('[role="option"][aria-selected="true"]')?.textContent.trim()
const box = page.getByRole('textbox')

let scene: { text: string; isOpen: boolean; isHidden: boolean; top: number }
let heard: string[]
let events: ReturnType<typeof recordCalls<readonly unknown[]>>

/** Shows the menu as the composer does, and records the keys that reach the composer. */
beforeEach(async () => {
  scene = reactive({ text: '', isOpen: true, isHidden: false, top: 400 })
  heard = []
  events = recordCalls()
  openPageBridge({ tracking: { event: events.answer } })
  await page.viewport(500, 600)
  let composer: HTMLElement | null = null
  showComponent(() =>
    h(
      'div',
      {
        // The menu needs this element as its anchor. It is still null during the first render, so
        // the menu can appear only in a later one, which typing triggers.
        ref: (element: unknown) => {
          composer = element as HTMLElement
        },
        style: `position: fixed; inset: ${scene.top}px 20px auto; display: ${scene.isHidden ? 'none' : 'block'}`,
      },
      [
        h('textarea', {
          value: scene.text,
          onInput: ({ target }: Event) => {
            scene.text = (target as HTMLTextAreaElement).value
          },
          // A key whose default was prevented counts as handled by the menu. Names longer than one
          // character, such as "Enter", are recorded, but typed letters are not.
          onKeydown: ({ key, defaultPrevented }: KeyboardEvent) =>
            defaultPrevented || (key.length > 1 && heard.push(key)),
        }),
        h('button', 'Send'),
        scene.isOpen && scene.text.startsWith('/') && composer
          ? h(SlashMenu, {
              anchor: composer,
              query: scene.text,
              commands: COMMANDS,
              onSelect: ({ name }: SlashCommand) => {
                heard.push(`picked ${name}`)
                scene.text = ''
              },
              onClose: () => {
                scene.isOpen = false
              },
            })
          : null,
      ],
    ),
  )
  // The menu shows only while the composer has the focus, so every test starts with it there.
  await userEvent.click(box)
})

test('the keyboard moves through the list, expands the other skills and chooses, while the text keeps the focus', async () => {
  await userEvent.keyboard('/')
  await expect.poll(active).toBe('catch-up')
  // ArrowUp on the first row stays there: the two steps down then lead over "client-update" to the
  // toggle. Wrapping around would end on "client-update".
  await userEvent.keyboard('{ArrowUp}{ArrowDown}{ArrowDown}')
  await expect
    .element(menu.getByRole('option', { name: 'Other skills: 1, hidden', selected: true }))
    .toBeVisible()
  await userEvent.keyboard('{Enter}{ArrowDown}')
  await expect.poll(active).toBe('tides')
  expect(events.calls).toEqual([['agent_slash_other_skills_expanded', expect.objectContaining({ count: 1 })]])

  // The text is now "/up", which matches only the two mail skills, and the selection returns to
  // the first.
  await userEvent.keyboard('up')
  await expect.poll(active).toBe('catch-up')
  // The second ArrowDown stays on the last of the two rows, so Tab picks "client-update".
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Tab}')
  await expect.element(menu).not.toBeInTheDocument()
  expect(heard).toEqual(['picked client-update'])
  await expect.element(box).toHaveFocus()

  await userEvent.keyboard('/ti')
  await menu.getByRole('option', { name: 'tides' }).click()
  expect(heard).toEqual(['picked client-update', 'picked tides'])
  await expect.element(box).toHaveFocus()
})

test('the composer receives the keys of an input method, Enter when nothing matches, and all keys after Escape has closed the menu', async () => {
  await userEvent.keyboard('/')
  await expect.element(menu).toBeVisible()
  // Leaves "c" as an unfinished composition, so the Enter below belongs to the input method. The
  // menu must not pick "catch-up" with it, although "/c" matches.
  await cdp().send('Input.imeSetComposition', { text: 'c', selectionStart: 1, selectionEnd: 1 })
  const key = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 }
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key })
  await cdp().send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
  await cdp().send('Input.insertText', { text: 'c' })
  expect([heard, scene.text]).toEqual([['Enter'], '/c'])
  await expect.element(menu).toBeVisible()

  // Nothing matches "/cx", so the list disappears even though the scene still counts as open.
  await userEvent.keyboard('x')
  await expect.element(menu).not.toBeInTheDocument()
  heard = []
  await userEvent.keyboard('{Enter}')
  expect(heard).toEqual(['Enter'])

  await userEvent.fill(box, '/')
  await expect.element(menu).toBeVisible()
  heard = []
  await userEvent.keyboard('{Escape}')
  await expect.element(menu).not.toBeInTheDocument()
  await userEvent.keyboard('{ArrowDown}')
  // Escape is missing from the record because the menu handled it, while ArrowDown arrives after
  // closing.
  expect(heard).toEqual(['ArrowDown'])
  expect(scene.text).toBe('/')
})

test('the menu handles no keys while its composer is hidden or another element has the focus', async () => {
  await userEvent.keyboard('/')
  await expect.element(menu).toBeVisible()
  // Moves the focus out of the text box without changing the text or the open state.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.element(menu).not.toBeInTheDocument()
  await userEvent.click(box)
  await expect.element(menu).toBeVisible()

  scene.isHidden = true
  await expect.element(menu).not.toBeInTheDocument()
  // Must be cancelable, or defaultPrevented would stay false even if the menu handled the key.
  const press = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true })
  document.body.dispatchEvent(press)
  expect([press.defaultPrevented, scene.isOpen]).toEqual([false, true])
})

test('the menu opens on the side with more space, at most as wide as the composer', async () => {
  await userEvent.keyboard('/')
  const measure = () => menu.element().parentElement?.getBoundingClientRect()
  // With the composer at 400 of 600 pixels there is more space above, so the menu ends 6 pixels
  // over it. It is 300 wide, although the composer has 460.
  await expect.poll(measure).toMatchObject({ bottom: 394, width: 300, left: 20 })
  scene.top = 60
  await expect.poll(measure).toMatchObject({ width: 300, left: 20 })
  await expect.poll(() => Number(measure()?.top)).toBeGreaterThan(60)
  // The insets of 20 pixels on both sides leave the composer 240 wide, which now limits the menu.
  await page.viewport(280, 600)
  await expect.poll(measure).toMatchObject({ width: 240 })
})
