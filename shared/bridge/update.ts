import type { UpdateStatus } from '#shared/types/update-status.ts'
import { event, operation, plainOperation } from './table.ts'

/** Where the user clicked to open the page with the installer. */
export type DownloadPageEntry = 'menu_row' | 'popup' | 'badge'

/** New versions of the application. */
export const updateTable = {
  getStatus: plainOperation<[], UpdateStatus>(),
  onStatus: event<UpdateStatus>(),
  /** Returns when the check has ended. */
  check: operation<[], Readonly<{ available: boolean; version?: string }>>(),
  download: operation<[], true>(),
  /** Ends the application to install the downloaded version. Returns whether that has begun. */
  install: operation<[], boolean>(),
  openDownloadPage: operation<[entry: DownloadPageEntry], true>(),
  moveToApplications: operation<[], Readonly<{ moved: boolean; reason?: string }>>(),
} as const
