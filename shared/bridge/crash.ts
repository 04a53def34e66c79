import type { CrashNotice } from '#shared/types/crash-notice.ts'
import { plainOperation } from './table.ts'

export const crashTable = {
  /** Each notice is given once. */
  consumePendingNotice: plainOperation<[], CrashNotice | null>(),
} as const
