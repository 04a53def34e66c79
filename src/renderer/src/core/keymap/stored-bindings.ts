// The keys that the user has chosen. The main process stores them and tells every window of a change. This window too
// uses new keys only then.

import type { KeybindingOverride, UserConfig } from '#shared/types/user-config.ts'
import { callMainPlain, listenToMain, type MainCall, readFromMain } from '../bridge.ts'
import { getLogger } from '../logger.ts'
import { confirmStored } from '../preferences/write-preference.ts'
import { setUserOverrides } from './bindings.ts'
import type { CommandId } from './command-ids.ts'

type StoredKeybindings = UserConfig['keybindings']

const log = getLogger('Keymap')
let isListening = false

export const mapToBindings = (stored: StoredKeybindings) =>
  Object.entries(stored)
    .filter(([commandId]) => commandId)
    .map(([commandId, combo]) => ({ commandId, combo: combo?.length ? combo : '' }))

/** Starts to use the stored keys and returns them. Without a main process the defaults stay. */
export const bootstrapKeymapPersistence = (): StoredKeybindings => {
  if (!hasKeymap()) return {}
  const install = (stored: StoredKeybindings) => setUserOverrides(mapToBindings(stored))
  const stored = readStored()
  install(stored)
  if (!isListening) listenToMain(main => main.keymap?.onChanged(install))
  isListening = true
  return stored
}

const hasKeymap = (): boolean => readFromMain(main => main.keymap !== undefined)

const readStored = (): StoredKeybindings => {
  try {
    return readFromMain(main => main.keymap?.getAll()) ?? {}
  } catch (error) {
    log.warn('[Keymap] getAll failed', error)
    return {}
  }
}

/**
 * Stores the keys of a command; null leaves it without any. Like the two functions below it returns whether that is
 * stored, and tells the user if not.
 */
export const saveKeybinding = (commandId: CommandId, combo: KeybindingOverride): Promise<boolean> =>
  write(`setOne failed command_id:${commandId}`, main => main.keymap?.setOne(commandId, combo))

export const resetKeybinding = (commandId: CommandId): Promise<boolean> =>
  write(`resetOne failed command_id:${commandId}`, main => main.keymap?.resetOne(commandId))

export const resetAllKeybindings = (): Promise<boolean> =>
  write('resetAll failed', main => main.keymap?.resetAll())

const write = async (failure: string, store: MainCall<boolean>): Promise<boolean> => {
  if (!hasKeymap()) return false
  const result = await callMainPlain(store)
  if (!result.success) log.error(`[Keymap] ${failure}`, result.error)
  return confirmStored('keybindings', result)
}
