// The records that the parts of a diagnostic bundle share.

import type { FeedbackMailContext, RendererContext } from '#shared/types/feedback.ts'

export type BundleOptions = Readonly<{
  /** Identifies one upload in every log line and in the bundle. */
  uploadId: string
  onProgress?: (progress: BundleProgress) => void
  signal?: AbortSignal
  /** A JPEG picture of the window. */
  screenshot?: Uint8Array
  rendererContext?: RendererContext
  mailContext?: FeedbackMailContext
  /** The folder that contains one folder for each user. Given only when the user's database goes with the logs. */
  cacheRootDir?: string
  activeUserId?: string | null
  /** The folder of the reports on hangs. */
  diagnosticsDir?: string
  maxZipBytes?: number
}>

export type BundleProgress =
  | Readonly<{ stage: 'collecting' }>
  | Readonly<{ stage: 'compressing'; bytesProcessed: number; bytesTotal: number }>

/** A file to enclose. */
export type BundleEntry = Readonly<{
  absolutePath: string
  archiveName: string
  /** The size when the file was listed. What is written later is left out. */
  bytes: number
}>

/** What had to be left out, so that a reader of the archive knows whether its logs are complete. */
export type SizeCapRecord = Readonly<{
  limitBytes: number
  droppedLogFiles: number
  droppedLogBytes: number
  droppedCacheDb: Readonly<{
    reason: 'zip_over_size_cap'
    files: readonly Readonly<{ name: string; bytes: number }>[]
    totalBytes: number
  }> | null
}>

/** The archive lies on the disk until its receiver deletes it. */
export type DiagnosticBundle = Readonly<{
  zipPath: string
  size: number
  /** The size of the enclosed files before compression. */
  rawBytes: number
  sizeCap: SizeCapRecord
}>
