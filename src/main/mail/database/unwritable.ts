import { recordOf } from '#shared/outside-values.ts'

const UNWRITABLE_CODES: ReadonlySet<unknown> = new Set([
  'SQLITE_BUSY',
  'SQLITE_FULL',
  'SQLITE_IOERR',
  'SQLITE_READONLY',
])

/** True when the disk is full or gone, or another program holds the file: the same write can succeed later. */
export const isUnwritable = (error: unknown): boolean => UNWRITABLE_CODES.has(recordOf(error).code)
