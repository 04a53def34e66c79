import type { CrashNotice } from '#shared/types/crash-notice.ts'
import type { PageError } from '#shared/types/page-error.ts'
import { operation, plainOperation, readyValue } from './table.ts'

export const crashTable = {
  /** Each notice is given once. */
  consumePendingNotice: plainOperation<[], CrashNotice | null>(),
  /** Whether anybody gets to see the reports. */
  takesReports: readyValue<boolean>(),
  report: operation<[error: PageError], true>(),
} as const
