/*
 * Hands out the pending crash notice and reports errors of a page. The kind and process are set
 * here, not by the page.
 */
import { reportCrash } from '#main/foundation/crash-reporter.ts'
import { takeCrashNotice } from '../../windows/crash-recovery.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export const crashHandlers = {
  consumePendingNotice: takeCrashNotice,
  report: (_window, { name, message, stack }) =>
    answer(() => reportCrash({ kind: 'error', process: 'page', name, message, stack })),
} satisfies HandlersOf<'crash'>
