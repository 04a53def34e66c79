/*
 * Passes the four operations on the user's AI shortcuts to their service, with `answer` around
 * each call.
 */
import type { AiShortcutsService } from '#main/ai/writing/shortcuts.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type AiShortcutServices = Readonly<{ aiShortcuts: AiShortcutsService }>

export const aiShortcutHandlers = ({ aiShortcuts }: AiShortcutServices) =>
  ({
    list: () => answer(() => aiShortcuts.list()),
    create: (_window, shortcut) => answer(() => aiShortcuts.create(shortcut)),
    // The service takes the id and the changes as separate arguments, so the request is split
    // here.
    update: (_window, { id, patch }) => answer(() => aiShortcuts.update(id, patch)),
    delete: (_window, { id }) => answer(() => aiShortcuts.delete(id)),
  }) satisfies HandlersOf<'aiShortcuts'>
