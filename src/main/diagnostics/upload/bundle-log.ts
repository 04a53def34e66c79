import { getLogger } from '#main/foundation/logger.ts'
import type { LogFacts } from '#shared/types/log.ts'

/** Writes the lines of one upload, which all carry its id. */
export type BundleSay = (level: 'info' | 'warn' | 'error', event: string, words?: LogFacts) => void

const log = getLogger('main')

const sayAs =
  (tag: string) =>
  (uploadId: string): BundleSay =>
  (level, event, words) =>
    log[level](`[${tag}] ${event}`, { upload_id: uploadId, ...words })

export const sayInBundle = sayAs('DiagnosticBundle')
export const sayInUpload = sayAs('LogUpload')

export const elapsedSince = (startedMs: number): number => Math.round(performance.now() - startedMs)
