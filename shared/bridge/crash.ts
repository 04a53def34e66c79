import type { CrashNotice } from '#shared/types/crash-notice.ts'
import type { PageError } from '#shared/types/page-error.ts'
import { operation, plainOperation, readyValue } from './table.ts'

export const crashTable = {
  /** Returns each notice once. */
  consumePendingNotice: plainOperation<[], CrashNotice | null>(),
  /** Whether the reports reach anybody. */
  takesReports: readyValue<boolean>(),
  report: operation<[error: PageError], true>(),
} as const
