/*
 * Presses real keys in a browser and checks which commands the dispatcher runs, for different
 * layouts, held keys, sequences, text fields, dialogs and input methods. Before each test the
 * default bindings are set and the dispatcher is installed. A test then offers commands that note
 * their id in `ran`, presses keys, and compares the list. A key whose command is not offered runs
 * nothing, so each test has to offer whatever it wants to see run or stay silent.
 */
import type {} from '@vitest/browser-playwright'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import { effectScope, ref } from 'vue'
import { useAnchoredOverlay } from '../anchored-overlays.ts'
import { forwardKeys } from '../html/frame-listeners.ts'
import { setDefaultBindings, setUserOverrides } from './bindings.ts'
import { CommandId } from './command-ids.ts'
import { registerCommand } from './commands.ts'
import { popContext, pushContext } from './contexts.ts'
import { DEFAULT_BINDINGS } from './default-bindings.ts'
import { installShortcutDispatcher } from './dispatcher.ts'
import { acquireShortcutSuspension, hasFieldJustGone } from './suspension.ts'

/**
 * Bits of the `modifiers` field in the DevTools protocol, to be joined with `|`: Shift and Ctrl
 * together are 10.
 */
const SHIFT = 8
const CTRL = 2

/** Presses a key through the browser's own input, as a keyboard with that layout sends it. */
const press = async (key: string, code = '', modifiers = 0): Promise<void> => {
  // The browser types into a field only what stands in `text`. Named keys such as Escape and
  // presses with Ctrl have none, just as on a real keyboard.
  const text = key.length === 1 && !(modifiers & CTRL) ? { text: key } : {}
  await cdp().send('Input.dispatchKeyEvent', { type: 'keyDown', key, code, modifiers, ...text })
  await cdp().send('Input.dispatchKeyEvent', { type: 'keyUp', key, code, modifiers })
}
const pressAll = async (...keys: readonly string[]) => {
  // One press after the other, since the order decides whether a sequence is completed.
  for (const key of keys) await press(key)
}

let ran: string[] = []

/** Offers commands that only note that they ran. */
const offer = (...ids: readonly CommandId[]): void => {
  for (const id of ids) {
    const run = () => ran.push(id)
    // Registering returns the remover, which thus serves as the cleanup of the test.
    onTestFinished(registerCommand({ id, category: 'global', titleKey: 'common.ok', run }))
  }
}

const show = (html: string): HTMLElement => {
  const place = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => place.remove())
  place.innerHTML = html
  // Without an element marked `autofocus` the wrapper is returned, and no field inside it gets the
  // focus.
  const target = place.querySelector<HTMLElement>('[autofocus]') ?? place
  target.focus()
  return target
}

/** Focuses a frame like the one in which the body of a message stands. */
const focusFrame = (): void => {
  const frame = document.body.appendChild(document.createElement('iframe'))
  onTestFinished(() => frame.remove())
  // Key events inside a frame do not reach the window around it, so they have to be forwarded.
  forwardKeys(frame.contentDocument as Document)
  frame.focus()
}

beforeEach(() => {
  // An earlier test may have left the focus in a frame or field.
  window.focus()
  ran = []
  setDefaultBindings(DEFAULT_BINDINGS)
  setUserOverrides([])
  // Vitest runs a function returned here after each test, so two dispatchers never listen at once.
  return installShortcutDispatcher()
})

test('a shortcut follows the character that the layout types, and for a digit with a modifier the printed one', async () => {
  offer(CommandId.AppOpenShortcutsHelp, CommandId.ComposeFormatBulletList)
  await press('?', 'Minus', SHIFT)
  await press('?', 'KeyM', SHIFT)
  // With Ctrl the digit is read from the key's place, so "(" on Digit8 counts as "mod+shift+8".
  // Read as the sign "(", it would lose its Shift and match nothing.
  await press('(', 'Digit8', SHIFT | CTRL)
  await press('8', 'Digit8', SHIFT | CTRL)
  const help = CommandId.AppOpenShortcutsHelp
  const list = CommandId.ComposeFormatBulletList
  expect(ran).toEqual([help, help, list, list])
})

test('in a non-Latin layout the position of a key counts, in a Latin one the typed character', async () => {
  const { AppOpenSettings: settings, MailArchive: archive, MailSelectAllLoaded: selectAll } = CommandId
  const { MailBulkExtendDown: extend, MailToggleMark: star, NavGoInbox: inbox, NavListNext: next } = CommandId
  offer(settings, archive, selectAll, extend, star, inbox, next, CommandId.ComposeFormatOutdent)
  // The last three cases run nothing, because ş is a Latin letter and µ and § belong to no script:
  // they stay what they are, although S and Ctrl+[ have commands here. Dvorak types j in the place
  // of C, and the typed letter wins.
  const cases: [layout: string, key: string, code: string, modifiers: number, runs?: string][] = [
    ['Russian', 'О', 'KeyJ', SHIFT, extend],
    ['Russian', 'б', 'Comma', CTRL, settings],
    ['Hebrew', 'ק', 'KeyE', 0, archive],
    ['Hebrew', 'ת', 'Comma', CTRL, settings],
    ['Arabic', 'ـ', 'KeyJ', SHIFT, extend],
    ['Thai', '่', 'KeyJ', 0, next],
    ['Thai', 'ฟ', 'KeyA', CTRL, selectAll],
    ['Dvorak', 'j', 'KeyC', 0, next],
    ['Turkish', 'ş', 'KeyS', 0],
    ['French', 'µ', 'BracketLeft', CTRL],
    ['German', '§', 'Digit3', SHIFT],
  ]
  for (const [layout, key, code, modifiers, expected] of cases) {
    await press(key, code, modifiers)
    // Emptying the list lets every case start anew.
    expect(ran.splice(0), `${layout} ${key}`).toEqual(expected ? [expected] : [])
  }
  // A busy machine may take longer between the two than they may be apart.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  await press('п', 'KeyG')
  await press('ш', 'KeyI')
  // Made by hand, as the modifier bits above have none for AltGraph. Without that modifier the
  // place of the key would count, and € would archive as E.
  window.dispatchEvent(new KeyboardEvent('keydown', { key: '€', code: 'KeyE', modifierAltGraph: true }))
  expect(ran).toEqual([inbox])
})

test.each(['list', 'message'])(
  'a key held down in the %s keeps moving through the list, but archives only once',
  async place => {
    const { MailArchive: id, NavListNext: next } = CommandId
    if (place === 'message') focusFrame()
    offer(next)
    onTestFinished(
      registerCommand({ id, category: 'mail', titleKey: 'common.ok', once: true, run: () => ran.push(id) }),
    )
    // One press and two repeats of each key, with no release between them. Moving runs three
    // times, archiving once.
    for (const key of ['j', 'e'])
      for (const autoRepeat of [false, true, true])
        await cdp().send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key, autoRepeat })
    expect(ran).toEqual([next, next, next, id])
  },
)

test('a key that is still held after deleting a message deletes nothing in the draft that opens next', async () => {
  const field = show('<textarea>Dear Ann</textarea>').querySelector('textarea') as HTMLTextAreaElement
  // With the caret at the start, each Delete that gets through takes one more letter from "Dear
  // Ann".
  field.setSelectionRange(0, 0)
  const remove = { id: CommandId.MailDelete, category: 'mail', titleKey: 'common.ok', once: true } as const
  onTestFinished(registerCommand({ ...remove, run: () => field.focus() }))
  // The key code is what makes the browser delete in the field. The name of the key alone would
  // not.
  const press = { type: 'keyDown', key: 'Delete', code: 'Delete', windowsVirtualKeyCode: 46 } as const
  // The first press runs the command and moves the focus, the two repeats must be swallowed, and
  // the last is a new press that removes the D. Had the repeats come through, "r Ann" would be
  // left.
  for (const autoRepeat of [false, true, true, false])
    await cdp().send('Input.dispatchKeyEvent', { ...press, autoRepeat })
  expect(field.value).toBe('ear Ann')
})

test('the second key of a sequence must follow within a second', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  offer(CommandId.NavGoInbox, CommandId.MailBulkSelectToggle)
  await press('g')
  // At 999 ms the g still waits for its second key, at 1000 ms it is forgotten.
  vi.advanceTimersByTime(999)
  await press('i')
  expect(ran.splice(0)).toEqual([CommandId.NavGoInbox])

  await press('g')
  vi.advanceTimersByTime(1000)
  await press('i')
  // x does not continue any sequence with g, so it counts as a press of its own instead of being
  // lost.
  await pressAll('g', 'x')
  expect(ran.splice(0)).toEqual([CommandId.MailBulkSelectToggle])
})

test('no shortcut runs until all suspensions have ended, and a sequence then starts over', async () => {
  offer(CommandId.NavGoInbox, CommandId.NavListNext)
  await press('g')
  const [releaseFirst, releaseSecond] = [acquireShortcutSuspension(), acquireShortcutSuspension()]
  releaseFirst()
  // Releasing the same suspension again must not count, or it would end the second one and j would
  // run too early.
  releaseFirst()
  await press('j')
  releaseSecond()
  // The g from before the suspension is forgotten, so i does nothing and only j runs.
  await pressAll('i', 'j')
  expect(ran).toEqual([CommandId.NavListNext])
})

test('in a text field keys type, and only Escape or keys with a modifier run commands', async () => {
  offer(CommandId.NavListNext, CommandId.NavGoInbox, CommandId.MailPrint, CommandId.AppDismissDialog)
  const field = show('<textarea autofocus></textarea>') as HTMLTextAreaElement
  await pressAll('j', 'g', 'i')
  await press('p', 'KeyP', CTRL)
  await press('Escape')
  expect(field.value).toBe('jgi')
  expect(ran).toEqual([CommandId.MailPrint, CommandId.AppDismissDialog])
})

test('after a focused field has disappeared, only keys with a modifier run commands until the next click', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  offer(CommandId.NavListNext, CommandId.MailPrint)
  // Set by hand in place of a field that really vanishes. What the user goes on typing must not
  // run commands of single keys.
  hasFieldJustGone.value = true
  await press('j')
  await press('p', 'KeyP', CTRL)
  expect(ran).toEqual([CommandId.MailPrint])
  // A press of the pointer shows that the user has moved on, so the second j counts again.
  document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  await press('j')
  expect(ran).toEqual([CommandId.MailPrint, CommandId.NavListNext])
})

test('a dialog and a focused control keep their keys', async () => {
  offer(CommandId.NavListNext, CommandId.NavScrollDown, CommandId.MailPrint, CommandId.AppDismissDialog)
  const clicked = vi.fn()
  show('<button autofocus>Do it</button>').addEventListener('click', clicked)
  // Space also scrolls by default, but a focused button needs it for its click. The button has no
  // use for j, so that still runs.
  await press(' ', 'Space')
  expect(clicked).toHaveBeenCalledOnce()
  await press('j')
  expect(ran).toEqual([CommandId.NavListNext])

  show('<div aria-modal="true"><a tabindex="0" autofocus>Inside</a></div>')
  await pressAll('j', ' ')
  await press('p', 'KeyP', CTRL)
  await press('Escape')
  // The first entry is the j pressed on the button. Inside the dialog neither j nor Space has
  // added anything.
  expect(ran.slice(1)).toEqual([CommandId.MailPrint, CommandId.AppDismissDialog])
})

test('Escape closes an open menu and nothing below it', async () => {
  offer(CommandId.AppDismissDialog)
  const isOpen = ref(true)
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  // The scope takes the place of a component, whose end would remove the overlay.
  scope.run(() =>
    useAnchoredOverlay(
      () => isOpen.value,
      () => {
        isOpen.value = false
      },
    ),
  )
  await press('Escape')
  // The menu uses up the first Escape. Only the second, with no menu open, reaches the command.
  expect([isOpen.value, ran]).toEqual([false, []])
  await press('Escape')
  expect(ran).toEqual([CommandId.AppDismissDialog])
})

test('keys that an input method uses run no command', async () => {
  offer(CommandId.AppDismissDialog, CommandId.ComposeSend)
  setUserOverrides([{ commandId: CommandId.ComposeSend, combo: 'enter' }])
  const field = show('<div contenteditable="true" autofocus></div>')
  const heard: string[] = []
  // Shows that both keys arrived during the composition. Otherwise an empty `ran` could also mean
  // that nothing was pressed.
  field.addEventListener('keydown', ({ key, isComposing }) => heard.push(`${key} ${isComposing}`))
  await cdp().send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
  await press('Escape')
  await press('Enter')
  expect(heard).toEqual(['Escape true', 'Enter true'])
  expect(ran).toEqual([])
})

test('if several commands share a key, the first available one runs', async () => {
  const { ComposeFormatUnderline: underline, MailUnsubscribe: unsubscribe } = CommandId
  offer(unsubscribe)
  const run = () => {
    // Noted before the error, so the list shows the run. A command that fails still counts as the
    // one that ran: the next with the same key must not follow.
    ran.push(underline)
    throw new Error('no selection')
  }
  onTestFinished(
    registerCommand({
      id: underline,
      category: 'fmt',
      titleKey: 'common.ok',
      run,
      when: contexts => contexts.has('compose.open'),
    }),
  )
  await press('u', 'KeyU', CTRL)
  // Both commands are now available, and underline wins although it was registered later, because
  // its row in the default bindings comes first.
  pushContext('compose.open')
  await press('u', 'KeyU', CTRL)
  popContext('compose.open')
  expect(ran).toEqual([unsubscribe, underline])
})
