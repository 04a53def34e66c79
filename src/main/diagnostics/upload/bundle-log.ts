/*
 * Binds a tag and then an upload id to the main logger, so that the lines of one upload can be
 * found together, and measures elapsed time in whole milliseconds.
 */
import { getLogger } from '#main/foundation/logger.ts'
import type { LogFacts } from '#shared/types/log.ts'

/** Writes the lines of one upload, which all carry its id. */
export type BundleLogWriter = (level: 'info' | 'warn' | 'error', event: string, words?: LogFacts) => void

const log = getLogger('main')

const createTaggedLog =
  (tag: string) =>
  (uploadId: string): BundleLogWriter =>
  (level, event, words) =>
    log[level](`[${tag}] ${event}`, { upload_id: uploadId, ...words })

export const createBundleLog = createTaggedLog('DiagnosticBundle')
export const createUploadLog = createTaggedLog('LogUpload')

/**
 * The start has to come from performance.now() as well.
 */
export const elapsedSince = (startedMs: number): number => Math.round(performance.now() - startedMs)
