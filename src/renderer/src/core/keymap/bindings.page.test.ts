/*
 * Checks the path from the text of a combination to the label that a button shows, and the
 * registries of commands, contexts and suspensions beside it. Bindings, commands and the language
 * live in module state, so tests set the defaults they need and put back what they change. Version
 * counters serve as evidence of how often something was rebuilt, and values are mostly read
 * without waiting, since they must be right at once.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { computed, createApp, ref } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { i18n } from '../i18n/messages.ts'
import { useAppToast } from '../toasts.ts'
import { bindingsFor, getBindingsVersion, liveComboLabel, setDefaultBindings } from './bindings.ts'
import { formatCombo, parseCombo, stringifyParsed } from './combo.ts'
import { CommandId } from './command-ids.ts'
import { getCommand, getCommandsRef, getCommandsVersion, registerCommand, useCommands } from './commands.ts'
import { snapshotContext, useKeymapContext } from './contexts.ts'
import { DEFAULT_BINDINGS } from './default-bindings.ts'
import { bootstrapKeymapPersistence, resetKeybinding, saveKeybinding } from './stored-bindings.ts'
import { areShortcutsSuspended, useShortcutSuspension } from './suspension.ts'

test('a combination has one written form, and shows the labels of the keyboard', () => {
  // The platform is read again for each label, so one test can switch between systems. The written
  // form does not depend on it.
  const platform = vi.spyOn(navigator, 'platform', 'get')
  onTestFinished(() => platform.mockRestore())
  // A sign drops Shift, as "?" already implies it, while the digit 8 keeps it. Of several keys the
  // last counts, so "a+escape" is Escape. Names without a cap of their own, such as "f5", stay in
  // lower case.
  const cases: [text: string, written: string, elsewhere: string, onMac: string][] = [
    [' Shift + CmdOrCtrl+K ', 'mod+shift+k', 'Ctrl ⇧ K', '⇧ ⌘ K'],
    ['option+command+ArrowUp', 'mod+alt+arrowup', 'Ctrl Alt ↑', '⌥ ⌘ ↑'],
    ['shift+?', '?', '?', '?'],
    ['shift+8', 'shift+8', '⇧ 8', '⇧ 8'],
    ['a+escape', 'escape', 'Esc', 'Esc'],
    ['F5', 'f5', 'f5', 'f5'],
  ]
  for (const [text, written, elsewhere, onMac] of cases) {
    expect(stringifyParsed(parseCombo(text))).toBe(written)
    platform.mockReturnValue('Win32')
    expect(formatCombo(text).join(' ')).toBe(elsewhere)
    platform.mockReturnValue('MacIntel')
    expect(formatCombo(text).join(' ')).toBe(onMac)
  }
  // An empty key marks a text of modifiers only. Such a binding is left out when the bindings are
  // rebuilt, so it can never match a press.
  expect(parseCombo('mod+shift').key).toBe('')
})

test('every command has a default shortcut', () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  for (const id of Object.values(CommandId)) expect(liveComboLabel(id), id).not.toBe('')
})

test('keys keep their order within right-to-left text', () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  // Registered before the language changes, so that it is put back even if an expectation fails.
  onTestFinished(() => {
    i18n.global.locale.value = 'en-US'
  })
  i18n.global.locale.value = 'he-IL'
  document.body.dir = 'rtl'
  onTestFinished(() => document.body.removeAttribute('dir'))
  const text = document.body.appendChild(document.createElement('span'))
  onTestFinished(() => text.remove())
  text.textContent = liveComboLabel(CommandId.ComposeFormatOutdent)
  // Measures where a single character is drawn, as the text itself keeps its order either way. A
  // sign that is missing gives -1, which `setStart` rejects with an error.
  const leftOf = (sign: string) => {
    const range = new Range()
    const at = text.textContent?.indexOf(sign) ?? -1
    range.setStart(text.firstChild as Node, at)
    range.setEnd(text.firstChild as Node, at + 1)
    return range.getBoundingClientRect().left
  }
  expect(leftOf('C')).toBeLessThan(leftOf('['))
})

test('the user’s keys replace all defaults of a command once the main process has stored them', async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  let isStored = true
  const answer = async () => isStored
  // `null` stands for a command whose keys the user has removed: its label is empty, and its
  // default does not come back.
  const { push } = openPageBridge({
    keymap: { getAll: () => ({ [CommandId.MailReply]: null }), setOne: answer, resetOne: answer },
  })
  bootstrapKeymapPersistence()
  // A second start must not listen twice. Another listener would rebuild the bindings again for
  // the same push, and the version below may rise by one only.
  bootstrapKeymapPersistence()
  const label = computed(() => liveComboLabel(CommandId.MailDelete))
  expect([label.value, liveComboLabel(CommandId.MailReply)]).toEqual(['#', ''])

  expect(await saveKeybinding(CommandId.MailDelete, ['g', 'shift+d'])).toBe(true)
  // A successful save alone changes no label. The new keys count once the main process has pushed
  // them.
  expect(label.value).toBe('#')
  const version = getBindingsVersion()
  // A push replaces all of the user's choices. Reply is not in it, so its default R returns.
  push('keymap', 'onChanged', { [CommandId.MailDelete]: ['g', 'shift+d'] })
  expect(getBindingsVersion()).toBe(version + 1)
  expect([label.value, liveComboLabel(CommandId.MailReply)]).toEqual(['G, ⇧ D', 'R'])
  // Delete has two defaults, "#" and "delete". One stored sequence takes the place of both.
  expect(bindingsFor(CommandId.MailDelete)).toHaveLength(1)

  isStored = false
  const { toasts, dismissAll } = useAppToast()
  onTestFinished(dismissAll)
  expect(await resetKeybinding(CommandId.MailDelete)).toBe(false)
  // A refused reset leaves the keys as they were and tells the user with one message.
  expect([label.value, toasts.value.length]).toEqual(['G, ⇧ D', 1])
})

test('a command takes the place of one with the same id', () => {
  const command = { id: CommandId.MailReply, category: 'mail', titleKey: 'common.ok' } as const
  const version = getCommandsVersion()
  const removeFirst = registerCommand({ ...command, run: () => 'first' })
  registerCommand({ ...command, run: () => 'second' })
  expect(getCommand(command.id)?.run()).toBe('second')
  // Removal goes by id, so the first remover takes away the second command. Two registrations and
  // one removal raise the version by three.
  removeFirst()
  expect([getCommandsRef().value.size, getCommandsVersion()]).toEqual([0, version + 3])
})

test('the commands and suspensions of a component end with it', async () => {
  const isMailShown = ref(false)
  const isRecording = ref(true)
  const app = createApp({
    setup() {
      useCommands(() => [{ id: CommandId.MailReply, category: 'mail', titleKey: 'common.ok', run() {} }])
      useKeymapContext('mode.mail', isMailShown)
      useKeymapContext('compose.open')
      useShortcutSuspension(isRecording)
      return () => null
    },
  })
  // A snapshot is a copy of the contexts held at that time, so each check has to take a new one.
  const state = () => {
    const contexts = snapshotContext()
    return [
      getCommand(CommandId.MailReply) !== undefined,
      contexts.has('mode.mail'),
      contexts.has('compose.open'),
      areShortcutsSuspended.value,
    ]
  }
  app.mount(document.createElement('div'))
  expect(state()).toEqual([true, false, true, true])
  isMailShown.value = true
  isRecording.value = false
  // No tick is awaited: contexts and suspensions must follow their source at once, or a key
  // pressed right after the change would meet the old state.
  expect(state()).toEqual([true, true, true, false])
  // Turned on again so that unmounting has a suspension to release.
  isRecording.value = true
  app.unmount()
  expect(state()).toEqual([false, false, false, false])
})
