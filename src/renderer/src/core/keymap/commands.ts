// What the keys can do now: each mounted screen offers its commands here.

import { onMounted, onUnmounted, ref, type ShallowRef, shallowRef } from 'vue'
import type { CommandId } from './command-ids.ts'
import type { ContextSnapshot } from './contexts.ts'

export type CommandCategory = 'global' | 'mail' | 'nav' | 'thread' | 'compose' | 'fmt'

export type ShortcutCommand = Readonly<{
  id: CommandId
  category: CommandCategory
  /** The key of its name. */
  titleKey: string
  /** Left out of the help and of the settings. */
  hidden?: boolean
  /** Always available when missing. */
  when?: (contexts: ContextSnapshot) => boolean
  /**
   * A key that is held down runs it only when it is pressed: the next message opens, and would go too, or what stops a
   * message from leaving would not be read.
   */
  once?: boolean
  /** Nobody waits for what it starts. */
  run: () => unknown
}>

const commands = shallowRef<ReadonlyMap<string, ShortcutCommand>>(new Map())
const version = ref(0)

const replaceCommands = (next: ReadonlyMap<string, ShortcutCommand>): void => {
  commands.value = next
  version.value += 1
}

/** Takes the place of a command with the same id. Answers how to remove whatever has that id then. */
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
