/*
 * Hands a window the pending crash notice straight from crash recovery.
 */
import { takeCrashNotice } from '../windows/crash-recovery.ts'
import type { HandlersOf } from './registrar.ts'

export const crashHandlers = {
  consumePendingNotice: takeCrashNotice,
} satisfies HandlersOf<'crash'>
