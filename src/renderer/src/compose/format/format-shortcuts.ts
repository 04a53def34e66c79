// Registers the keys that format. They belong to the composer that has the focus; a window can show several.

import { onScopeDispose } from 'vue'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { registerCommands, type ShortcutCommand } from '#renderer/core/keymap/commands.ts'
import { FORMAT_ITEMS } from './format-items.ts'

type FormatTarget = Readonly<{
  hasFocus(): boolean
  exec(command: string): unknown
  clearFormatting(): unknown
  toggleLinkPopover(): void
  openAiWrite(): void
  toggleVoiceInput(): void
  /** The function that closes the assistant's panel, or null while that is closed. */
  dismissAiWrite(): (() => void) | null
}>

const targets = new Set<FormatTarget>()

/** Offers the keys until the calling scope ends. */
export const offerFormatShortcuts = (target: FormatTarget): void => {
  targets.add(target)
  onScopeDispose(() => targets.delete(target))
}

const focusedTarget = (): FormatTarget | undefined => [...targets].find(target => target.hasFocus())

/**
 * Finds the panel that Escape closes. While the user writes in one composer, Escape leaves the panel of another open.
 */
const findDismissal = (): (() => void) | undefined => {
  const focused = focusedTarget()
  return (focused ? [focused] : [...targets]).flatMap(target => target.dismissAiWrite() ?? [])[0]
}

const describeFormatCommands = (): readonly ShortcutCommand[] => {
  const when = () => focusedTarget() !== undefined
  const formats = FORMAT_ITEMS.flatMap(({ shortcut: id, command, labelKey: titleKey }): ShortcutCommand[] =>
    id ? [{ id, category: 'fmt', titleKey, when, run: () => focusedTarget()?.exec(command) }] : [],
  )
  return [
    ...formats,
    {
      id: CommandId.ComposeClearFormatting,
      category: 'fmt',
      titleKey: 'compose.clearFormatting',
      when,
      run: () => focusedTarget()?.clearFormatting(),
    },
    {
      id: CommandId.ComposeInsertLink,
      category: 'compose',
      titleKey: 'compose.insertLink',
      when,
      run: () => focusedTarget()?.toggleLinkPopover(),
    },
    {
      id: CommandId.ComposeAiWrite,
      category: 'compose',
      titleKey: 'aiWrite.write',
      when,
      run: () => focusedTarget()?.openAiWrite(),
    },
    {
      id: CommandId.ComposeToggleVoiceInput,
      category: 'compose',
      titleKey: 'aiWrite.dictate',
      when,
      run: () => focusedTarget()?.toggleVoiceInput(),
    },
    {
      id: CommandId.AppDismissAiWrite,
      category: 'compose',
      titleKey: 'common.dismiss',
      hidden: true,
      when: () => findDismissal() !== undefined,
      run: () => findDismissal()?.(),
    },
  ]
}

// The settings list the commands also while nobody writes.
registerCommands(describeFormatCommands())
