/*
 * Changes and resets the user's keyboard shortcuts. All three handlers pass the store's pending
 * write to `write`, which tells the windows once it has succeeded.
 */
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { ConfigWriteOutcome } from '#shared/types/user-config.ts'
import { pushEvent } from '../push-event.ts'
import { renewReadyValues } from '../ready-values.ts'
import type { HandlersOf } from '../registrar.ts'
import { settleConfigWrite } from './config-writes.ts'

export type KeymapServices = Readonly<{ config: UserConfigStore; windows: () => readonly PlatformWindow[] }>

export const keymapHandlers = (services: KeymapServices) => {
  const { config, windows } = services

  // A failed write returns false and sends nothing, so windows keep the bindings they have.
  const write = async (outcome: Promise<ConfigWriteOutcome>): Promise<boolean> => {
    const isStored = await settleConfigWrite('keybindings', outcome)
    if (isStored) {
      renewReadyValues(services)
      // Sends the whole set as read after the write, also to the window that asked, so no window
      // has to merge a single change.
      pushEvent(windows(), 'keymap', 'onChanged', config.getKeybindings())
    }
    return isStored
  }

  return {
    setOne: (_window, commandId, combo) => write(config.setKeybinding(commandId, combo)),
    resetOne: (_window, commandId) => write(config.clearKeybinding(commandId)),
    resetAll: () => write(config.clearAllKeybindings()),
  } satisfies HandlersOf<'keymap'>
}
