/*
 * Checks how key presses become stored shortcuts, first on `recordChord` alone and then through
 * the settings page. For the page, `showShortcuts` sets up a bridge that keeps the changed
 * shortcuts in memory and applies each change to the keymap, so the page shows the result of what
 * it saved. The keymap is shared by the tests in this module, which is why each setup first puts
 * back the defaults and clears the changes.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { pressesFor, setDefaultBindings, setUserOverrides } from '#renderer/core/keymap/bindings.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { registerCommands } from '#renderer/core/keymap/commands.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import { mapToBindings } from '#renderer/core/keymap/stored-bindings.ts'
import { areShortcutsSuspended } from '#renderer/core/keymap/suspension.ts'
import type { KeybindingOverride } from '#shared/types/user-config.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { recordChord } from './record-chord.ts'
import ShortcutSettings from './shortcuts-tab.vue'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const row = (command: string) => page.getByRole('listitem').filter({ hasText: command })
const recorder = page.getByRole('dialog', { name: /^New keys/ })
const question = page.getByRole('alertdialog')
const answer = (name: string) => question.getByRole('button', { name }).click()
/**
 * The caps of one entry are joined with spaces and the entries with commas, so a command with the
 * single key E gives "E".
 */
const keysOf = (id: CommandId) =>
  pressesFor(id)
    .map(caps => caps.join(' '))
    .join()

const showShortcuts = () => {
  let stored: Record<string, KeybindingOverride> = {}
  // Replaces the whole record instead of changing it, and applies it to the keymap at once. The
  // returned `true` is the answer of the bridge.
  const store = (next: typeof stored) => {
    stored = next
    setUserOverrides(mapToBindings(stored))
    return true
  }
  openPageBridge({
    keymap: {
      setOne: (id, combo) => store({ ...stored, [id]: combo }),
      // Leaves the entry out, so that the default applies again. An entry of null would instead
      // leave the command without keys.
      resetOne: id => store(Object.fromEntries(Object.entries(stored).filter(([other]) => other !== id))),
      resetAll: () => store({}),
    },
  })
  setDefaultBindings(DEFAULT_BINDINGS)
  store({})
  const runs: string[] = []
  const command = (id: CommandId, titleKey: string) =>
    ({ id, titleKey, category: 'mail', run: () => runs.push(id) }) as const
  // What `registerCommands` returns runs when the test ends. The last command is hidden and must
  // not appear in the list.
  onTestFinished(
    registerCommands([
      command(CommandId.MailReply, 'mail.detail.reply'),
      command(CommandId.MailArchive, 'titlebar.archive'),
      command(CommandId.NavGoInbox, 'mail.folders.inbox'),
      { ...command(CommandId.AppDismissDialog, 'shortcuts.closeModal'), hidden: true },
    ]),
  )
  showComponent(ShortcutSettings)
  return { runs, stored: () => stored }
}

test('a recorded shortcut is the same on every keyboard, and a key that has no written form is ignored', () => {
  // A Latin letter counts as typed, so "z" on the key `KeyY` gives "mod+z". For the Cyrillic
  // letter on `KeyN` the position decides and gives "mod+n". "?" already implies Shift, so Shift
  // is not written.
  const presses: [KeyboardEventInit, chord: string | null][] = [
    [{ key: 'n', code: 'KeyN', ctrlKey: true }, 'mod+n'],
    [{ key: 'т', code: 'KeyN', ctrlKey: true }, 'mod+n'],
    [{ key: 'z', code: 'KeyY', ctrlKey: true }, 'mod+z'],
    [{ key: 'A', code: 'KeyA', shiftKey: true }, 'shift+a'],
    [{ key: '?', code: 'Slash', shiftKey: true }, '?'],
    [{ key: '¡', code: 'Digit1', altKey: true }, 'alt+1'],
    [{ key: 'ArrowUp', shiftKey: true }, 'shift+arrowup'],
    [{ key: 'Escape', shiftKey: true }, 'shift+escape'],
    [{ key: ' ', code: 'Space' }, 'space'],
    [{ key: '+', code: 'BracketRight' }, null],
    [{ key: '+', code: 'BracketRight', ctrlKey: true }, null],
    [{ key: 'Control', ctrlKey: true }, null],
    [{ key: 'n', code: 'KeyN', isComposing: true }, null],
    [{ key: '' }, null],
  ]
  // The press is passed as the message, so a failure names the row it comes from.
  for (const [press, chord] of presses)
    expect(recordChord(new KeyboardEvent('keydown', press)), JSON.stringify(press)).toBe(chord)
})

test('the recorder accepts every key except Escape, and the keys of another command only after a confirmation', async () => {
  const { stored } = showShortcuts()
  await expect.element(page.getByText('Close menu or dialog')).not.toBeInTheDocument()
  await button('Change keys: Reply').click()
  await expect.element(button('Save')).toBeDisabled()
  // Each press replaces the one before. Tab and Enter must be recorded here instead of moving the
  // focus or pressing a button, and Escape is recorded only with Shift.
  for (const [key, shown] of [
    ['{Tab}', 'Tab'],
    ['{Enter}', '↵'],
    ['{Shift>}{Escape}{/Shift}', '⇧Esc'],
    ['e', 'E'],
  ] as const) {
    await userEvent.keyboard(key)
    await expect.element(recorder.getByRole('status')).toHaveTextContent(shown)
  }
  await button('Save').click()
  await expect.element(question).toMatchTextContent(/Archive/)
  // The question has the keyboard.
  await userEvent.keyboard('{Escape}')
  await expect.element(question).not.toBeInTheDocument()
  await expect.element(recorder.getByRole('status')).toHaveTextContent('E')
  // Escape has closed only the question. Nothing is stored, and the shortcuts stay suspended
  // because the recorder is still open.
  expect([stored(), areShortcutsSuspended.value]).toEqual([{}, true])

  await button('Save').click()
  await answer('OK')
  await expect.element(recorder).not.toBeInTheDocument()
  // The confirmation takes the key from Archive, stored as null, and gives it to Reply.
  expect(stored()).toEqual({ [CommandId.MailArchive]: null, [CommandId.MailReply]: 'e' })
  await expect.element(row('Archive')).toMatchTextContent(/No keys/)
  expect(areShortcutsSuspended.value).toBe(false)

  await button('Change keys: Reply').click()
  // Escape leaves the recorder without saving the "x", so Reply keeps its E.
  await userEvent.keyboard('x{Escape}')
  await expect.element(recorder).not.toBeInTheDocument()
  expect(keysOf(CommandId.MailReply)).toBe('E')

  await button('Restore default: Reply').click()
  await expect.element(button('Change keys: Reply')).toHaveFocus()
})

test('a key that begins a sequence conflicts with that sequence, and defaults can be restored', async () => {
  const { stored } = showShortcuts()
  // The default of Inbox is a sequence, and its row offers no button to change it.
  await expect.element(button('Change keys: Inbox')).not.toBeInTheDocument()
  await button('Change keys: Archive').click()
  // `findConflict` compares only the first press of a sequence, so "g" alone collides with "g"
  // then "i".
  await userEvent.keyboard('g')
  await button('Save').click()
  await answer('OK')
  await expect.element(row('Inbox')).toMatchTextContent(/No keys/)
  await button('Restore default: Inbox').click()
  await expect.element(row('Inbox')).toMatchTextContent(/GthenI/)
  await button('Change keys: Archive').click()
  await recorder.getByRole('button', { name: 'Restore default' }).click()
  await expect.element(recorder).not.toBeInTheDocument()
  // Both commands were restored by dropping their entries, so not even a null remains.
  expect(stored()).toEqual({})

  await button('Change keys: Reply').click()
  await userEvent.keyboard('r')
  await button('Save').click()
  await expect.element(row('Reply')).toMatchTextContent(/Changed/)
  await button('Restore all defaults').click()
  await answer('Cancel')
  // Cancelling the question must leave the change in place.
  expect(stored()).toEqual({ [CommandId.MailReply]: 'r' })
  await button('Restore all defaults').click()
  await answer('OK')
  await expect.element(row('Reply')).not.toMatchTextContent(/Changed/)
})
