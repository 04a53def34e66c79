/*
 * Declares the bridge's logging operation, which takes one record per call.
 */
import type { LogRecord } from '#shared/types/log-record.ts'
import { operation } from './table.ts'

export const logTable = {
  forward: operation<[LogRecord], true>(),
} as const
