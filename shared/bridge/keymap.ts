import type { KeybindingOverride, UserConfig } from '#shared/types/user-config.ts'
import { event, plainOperation, readyValue } from './table.ts'

type KeybindingOverrides = UserConfig['keybindings']

/**
 * The keys that the user has given to commands, by the command's id. The writers return whether everything
 * was stored.
 */
export const keymapTable = {
  getAll: readyValue<KeybindingOverrides>(),
  /** With null the command has no key. */
  setOne: plainOperation<[commandId: string, combo: KeybindingOverride], boolean>(),
  resetOne: plainOperation<[commandId: string], boolean>(),
  resetAll: plainOperation<[], boolean>(),
  onChanged: event<KeybindingOverrides>(),
} as const
