/*
 * Runs the picker in a browser beside a textarea and a button that play its host. Typing, clicking
 * or direct assignment changes the reactive scene, and the render function passes it to the picker
 * as props. What comes back is collected in heard, in order: keys that the picker left to the text
 * field, and choices that it reported. One comparison of heard therefore shows both what was
 * chosen and which keys came through. Both variables are set anew before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, reactive } from 'vue'
import { type CaretRect, measureCaretRect } from '#renderer/composables/caret-rect.ts'
import { findMentionTrigger } from '#renderer/composables/mention-token.ts'
import type { DezarudAgent, DezarudMember, DezarudSelection } from '#shared/types/dezarud.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { speak } from '#tests/support/page/speak.ts'
import type { DestinationMode } from './destination-items.ts'
import DestinationPicker from './destination-picker.vue'

/**
 * The name doubles as the id, so a copy of SITE still counts as the same agent.
 */
const agentNamed = (displayName: string, more: Partial<DezarudAgent> = {}): DezarudAgent => ({
  id: displayName,
  serverId: 'srv',
  serverSlug: 'studio',
  serverName: 'Studio',
  displayName,
  description: '',
  avatar: '',
  pixel: [],
  channels: [],
  ...more,
})
const DESK = agentNamed('Desk', {
  channels: [
    { id: 'c1', name: 'design' },
    { id: 'c2', name: 'office' },
  ],
})
const SITE = agentNamed('Site')

type Scene = {
  mode: DestinationMode
  text: string
  isOpen: boolean
  isButtonUsed: boolean
  agents: readonly DezarudAgent[]
  people: readonly DezarudMember[]
  caretRect: CaretRect | null
  fieldStyle: string
}

const box = page.getByRole('textbox', { name: 'Message' })
const list = page.getByRole('listbox')
const option = (name: RegExp | string) => list.getByRole('option', { name })
const active = () => document.querySelector('[role="option"][aria-selected="true"]')?.textContent.trim()
const press = (keys: string) => userEvent.keyboard(keys)

let scene: Scene
/** The keys that reach the text field, and the chosen items. */
let heard: string[]

/** Shows a text field that opens the picker for text after "@", as the hosts of the picker do. */
beforeEach(async () => {
  scene = reactive({
    mode: 'agent',
    text: '',
    isOpen: false,
    isButtonUsed: false,
    agents: [DESK, SITE],
    people: [],
    caretRect: null,
    fieldStyle: 'inset: 40px auto auto 40px; inline-size: 300px; block-size: 60px',
  })
  heard = []
  await page.viewport(700, 600)
  const readCaret = (field: HTMLTextAreaElement) => {
    scene.text = field.value
    scene.isOpen = findMentionTrigger(field.value, field.selectionStart) !== null
    scene.caretRect = measureCaretRect(field, field.selectionStart)
  }
  showComponent(() => [
    h('textarea', {
      'aria-label': 'Message',
      style: `position: fixed; font: 14px/20px sans-serif; resize: none; ${scene.fieldStyle}`,
      value: scene.text,
      onInput: ({ target }: Event) => readCaret(target as HTMLTextAreaElement),
      onKeydown(event: KeyboardEvent) {
        // A prevented default means that the picker has used the key. Keys with a name of one
        // character are typing and are not recorded.
        if (event.defaultPrevented || event.key.length === 1) return
        heard.push(event.key)
        // Stands for sending the message.
        if (event.key === 'Enter') event.preventDefault()
      },
    }),
    h(
      'button',
      {
        style: 'position: fixed; inset: auto auto 10px 10px',
        onClick: () => {
          scene.isButtonUsed = true
        },
      },
      'Destination',
    ),
    h(DestinationPicker, {
      open: scene.isOpen || scene.isButtonUsed,
      mode: scene.mode,
      agents: scene.agents,
      people: scene.people,
      externalQuery: scene.isButtonUsed ? null : scene.text.replace(/^.*@/s, ''),
      caretRect: scene.isButtonUsed ? null : scene.caretRect,
      anchor: document.querySelector('button'),
      onSelect: ({ agent, channelName }: DezarudSelection) => {
        heard.push(`to ${agent?.displayName}${channelName ? ` in ${channelName}` : ''}`)
        scene.isOpen = scene.isButtonUsed = false
      },
      onSelectPerson: ({ displayName }: DezarudMember) => heard.push(`to ${displayName}`),
      onClose: () => {
        scene.isOpen = scene.isButtonUsed = false
      },
    }),
  ])
  await box.click()
})

test('the arrow keys reach an agent and its channels while the text keeps focus and caret', async () => {
  await press('to @')
  await expect.element(option(/^Desk/)).toBeVisible()
  await press('{ArrowDown}')
  await expect.poll(active).toMatch(/^Desk/)
  await press('{ArrowRight}')
  await expect.element(option('#design')).toBeVisible()
  // From Desk, two steps down lead over #design to #office. ArrowLeft then closes the channels and
  // returns to Desk, not to the option above.
  await press('{ArrowDown}{ArrowDown}{ArrowLeft}')
  await expect.element(option('#design')).not.toBeInTheDocument()
  await expect.poll(active).toMatch(/^Desk/)
  await press('{ArrowRight}{ArrowDown}{ArrowDown}{Enter}')
  await expect.element(list).not.toBeInTheDocument()
  expect(heard).toEqual(['to Desk in office'])
  await expect.element(box).toHaveFocus()
  expect((box.element() as HTMLTextAreaElement).selectionStart).toBe('to @'.length)
})

test('keys that the list does not use go to the text field', async () => {
  await press('@')
  await expect.element(option(/^Site/)).toBeVisible()
  // Nothing is highlighted yet, so Enter is left to the field. ArrowUp then goes to the last
  // agent, and ArrowRight is left to the field too, because Site has no channels to open.
  await press('{Enter}{ArrowUp}{ArrowRight}')
  await expect.poll(active).toMatch(/^Site/)
  expect(heard).toEqual(['Enter', 'ArrowRight'])

  heard = []
  // Both names contain an "s", so both agents stay, but the new query removes the highlight and
  // Enter is free for the field again.
  await userEvent.fill(box, '@s')
  await expect.element(option(/^Desk.*/)).toBeVisible()
  await expect.poll(active).toBeUndefined()
  await press('{Enter}')
  expect(heard).toEqual(['Enter'])

  heard = []
  await press('{ArrowDown}')
  await expect.poll(active).toBeDefined()
  // Composes an "i" as an input method does, through the browser's debugging protocol. Enter
  // during a composition belongs to the input method, so it must not choose the highlighted agent.
  await cdp().send('Input.imeSetComposition', { text: 'i', selectionStart: 1, selectionEnd: 1 })
  const key = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 }
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key })
  await cdp().send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
  await cdp().send('Input.insertText', { text: 'i' })
  expect(heard).toEqual(['Enter'])

  await press('{Escape}')
  await expect.element(list).not.toBeInTheDocument()
  expect(scene.text).toBe('@si')
})

test('a refreshed list keeps its highlighted agent, and the mouse moves the highlight only after the arrow keys', async () => {
  await press('@')
  await option(/^Desk/).hover()
  expect(active()).toBeUndefined()
  await press('{ArrowUp}')
  await expect.poll(active).toMatch(/^Site/)
  // Site moves from second to third place and is a new object, so neither its position nor its
  // object identity can carry the highlight over.
  scene.agents = [agentNamed('New'), DESK, { ...SITE }]
  // Waits for the new list, because the check below does not poll and could otherwise pass on the
  // old one.
  await expect.element(option(/^New/)).toBeVisible()
  expect(active()).toMatch(/^Site/)
  scene.agents = [DESK]
  await expect.poll(active).toMatch(/^Desk/)
  scene.agents = [DESK, SITE]
  await option(/^Site/).hover()
  await expect.poll(active).toMatch(/^Site/)
  await option(/^Desk/).click()
  expect(heard).toEqual(['to Desk'])
  await expect.element(box).toHaveFocus()
})

test('when opened from a button, the picker has a search field, and one Escape closes it', async () => {
  const button = page.getByRole('button', { name: 'Destination' })
  const search = page.getByRole('combobox', { name: 'Search by name' })
  await button.click()
  await expect.element(search).toHaveFocus()
  await press('sit')
  await expect.element(option(/^Desk/)).not.toBeInTheDocument()
  await press('{Escape}')
  await expect.element(search).not.toBeInTheDocument()
  await expect.element(button).toHaveFocus()
  // The focus is back on the button, so Enter presses it and opens the picker again, without the
  // earlier "sit".
  await press('{Enter}')
  await expect.element(search).toHaveValue('')
  await page.getByRole('button', { name: 'Channels of Desk' }).click()
  await expect.element(search).toHaveFocus()
  await option('#office').click()
  expect(heard).toEqual(['to Desk in office'])
})

test.each([
  ['en-US', 'top left', 'inset: 10px auto auto 10px'],
  ['en-US', 'top right', 'inset: 10px 10px auto auto'],
  ['en-US', 'bottom right', 'inset: auto 10px 10px auto'],
  ['ar-EG', 'top right', 'inset: 10px 10px auto auto'],
  ['ar-EG', 'bottom left', 'inset: auto auto 10px 10px'],
] as const)(
  'opens at the caret of a scrolled text and inside the window: %s, %s',
  async (locale, _, place) => {
    await speak(locale)
    scene.agents = Array.from({ length: 30 }, (_, index) => agentNamed(`Agent ${index}`))
    scene.fieldStyle = `${place}; inline-size: 200px; block-size: 60px`
    // Makes 21 lines of 20 pixels in a field 60 pixels high, so the field has to scroll to show
    // the caret. A caret measured without the scroll offset would lie outside the field.
    await userEvent.fill(box, `${'line\n'.repeat(20)}to @`)
    // Measured again at each poll. An error thrown here counts as a failed try, so the picker may
    // take time to appear.
    const popup = () => {
      const box = list.element().closest('.menu')?.getBoundingClientRect()
      const caret = scene.caretRect
      if (!box || !caret) throw new Error('The picker shows')
      const field = document.querySelector('textarea')?.getBoundingClientRect()
      const isBelow = box.top > caret.top
      // In Arabic the popup extends to the left, with its right edge at the caret.
      const idealLeft = locale === 'ar-EG' ? caret.left - box.width : caret.left
      // Keeps 8 pixels free on both sides. In a window 700 wide, a popup of 360 starts at 332 at
      // most. The field at the top right begins at 490, so in English its popup is pushed back to
      // 332. In Arabic, the field at the bottom left gives a negative start, which becomes 8.
      const boundLeft = Math.max(8, Math.min(idealLeft, innerWidth - box.width - 8))
      return {
        isCaretInField: field && caret.top >= field.top && caret.bottom <= field.bottom,
        gap: Math.round(isBelow ? box.top - caret.bottom : caret.top - box.bottom),
        width: box.width,
        height: box.height,
        missesCaretBy: Math.abs(Math.round(box.left - boundLeft)),
      }
    }
    await expect
      .poll(popup)
      .toEqual({ isCaretInField: true, gap: 6, width: 360, height: 360, missesCaretBy: 0 })
  },
)
