// The keys that the user has chosen. The main process keeps them and tells every window of a change; only then does
// the window itself go by them.

import type { KeybindingOverride, UserConfig } from '#shared/types/user-config.ts'
import { bridge } from '../bridge.ts'
import { getLogger } from '../logger.ts'
import { writePreference } from '../preferences/write-preference.ts'
import { setUserOverrides } from './bindings.ts'
import type { CommandId } from './command-ids.ts'

type StoredKeybindings = UserConfig['keybindings']

const log = getLogger('Keymap')
let isListening = false

export const mapToBindings = (stored: StoredKeybindings) =>
  Object.entries(stored)
    .filter(([commandId]) => commandId)
    .map(([commandId, combo]) => ({ commandId, combo: combo?.length ? combo : '' }))

/** Answers what is stored. Without a main process the defaults stay. */
export const bootstrapKeymapPersistence = (): StoredKeybindings => {
  const { keymap } = bridge()
  if (!keymap) return {}
  const install = (stored: StoredKeybindings) => setUserOverrides(mapToBindings(stored))
  const stored = readStored(keymap.getAll)
  install(stored)
  if (!isListening) keymap.onChanged(install)
  isListening = true
  return stored
}

const readStored = (getAll: () => StoredKeybindings): StoredKeybindings => {
  try {
    return getAll()
  } catch (error) {
    log.warn('[Keymap] getAll failed', error)
    return {}
  }
}

/** Null leaves the command without keys. Like the other two it answers whether that is stored, and tells the user if not. */
export const saveKeybinding = (commandId: CommandId, combo: KeybindingOverride): Promise<boolean> =>
  write(`setOne failed command_id:${commandId}`, keymap => keymap.setOne(commandId, combo))

export const resetKeybinding = (commandId: CommandId): Promise<boolean> =>
  write(`resetOne failed command_id:${commandId}`, keymap => keymap.resetOne(commandId))

export const resetAllKeybindings = (): Promise<boolean> =>
  write('resetAll failed', keymap => keymap.resetAll())

type Keymap = NonNullable<ReturnType<typeof bridge>['keymap']>

const write = async (failure: string, store: (keymap: Keymap) => Promise<boolean>): Promise<boolean> => {
  const { keymap } = bridge()
  if (!keymap) return false
  return writePreference('keybindings', async () => {
    try {
      return await store(keymap)
    } catch (error) {
      log.error(`[Keymap] ${failure}`, error)
      return false
    }
  })
}
