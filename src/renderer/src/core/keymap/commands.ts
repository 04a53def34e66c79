// What the keys can do now: each mounted screen offers its commands here.

import { onMounted, onUnmounted, ref, type ShallowRef, shallowRef } from 'vue'
import type { CommandId } from './command-ids.ts'
import type { ContextSnapshot } from './contexts.ts'

export type CommandCategory = 'global' | 'mail' | 'nav' | 'thread' | 'compose' | 'fmt'

export type ShortcutCommand = Readonly<{
  id: CommandId
  category: CommandCategory
  /** The message key of its name. */
  titleKey: string
  /** Left out of the help and of the settings. */
  hidden?: boolean
  /** Whether the command is available now. Without it, it always is. */
  when?: (contexts: ContextSnapshot) => boolean
  /**
   * Runs once for each press, however long the key is held. Otherwise the next message that opens would be deleted too,
   * or a warning that keeps a message from being sent would pass unread.
   */
  once?: boolean
  /** What it returns is not awaited. */
  run: () => unknown
}>

const commands = shallowRef<ReadonlyMap<string, ShortcutCommand>>(new Map())
const version = ref(0)

const replaceCommands = (next: ReadonlyMap<string, ShortcutCommand>): void => {
  commands.value = next
  version.value += 1
}

/** Registers a command in place of one with the same id. Returns how to remove whatever has that id by then. */
export const registerCommand = (command: ShortcutCommand): (() => void) => {
  replaceCommands(new Map(commands.value).set(command.id, command))
  return () => unregisterCommand(command.id)
}

export const unregisterCommand = (id: CommandId): void => {
  if (commands.value.has(id)) replaceCommands(new Map([...commands.value].filter(([other]) => other !== id)))
}

export const registerCommands = (added: readonly ShortcutCommand[]): (() => void) => {
  const removers = added.map(registerCommand)
  return () => {
    for (const remove of removers) remove()
  }
}

/** Offers the commands while the component is mounted. */
export const useCommands = (build: () => readonly ShortcutCommand[]): void => {
  let remove = () => {}
  onMounted(() => {
    remove = registerCommands(build())
  })
  onUnmounted(() => remove())
}

export const getCommand = (id: string): ShortcutCommand | undefined => commands.value.get(id)
export const getCommandsRef = (): Readonly<ShallowRef<ReadonlyMap<string, ShortcutCommand>>> => commands
/** Rises whenever a command has come or gone. */
export const getCommandsVersion = (): number => version.value
