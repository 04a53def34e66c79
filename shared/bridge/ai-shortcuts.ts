import type { AiShortcut, AiShortcutPatch, NewAiShortcut } from '#shared/types/ai-write.ts'
import { operation } from './table.ts'

type Shortcuts = readonly AiShortcut[]

/**
 * The user's own prompts for the writing assistant. Each operation returns all of them in their order, or
 * null when a change was stored but they cannot be read afterwards.
 */
export const aiShortcutsTable = {
  list: operation<[], Shortcuts>(),
  create: operation<[shortcut: NewAiShortcut], Shortcuts | null>(),
  update: operation<[change: Readonly<{ id: string; patch: AiShortcutPatch }>], Shortcuts | null>(),
  delete: operation<[shortcut: Readonly<{ id: string }>], Shortcuts | null>(),
} as const
