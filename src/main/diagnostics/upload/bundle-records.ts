// What the parts of a diagnostic bundle hand each other.

import type { FeedbackMailContext, RendererContext } from '#shared/types/feedback.ts'

export type BundleOptions = Readonly<{
  /** Stands in every log line of one upload, and in the bundle. */
  uploadId: string
  onProgress?: (progress: BundleProgress) => void
  signal?: AbortSignal
  /** A JPEG picture of the window. */
  screenshot?: Uint8Array
  rendererContext?: RendererContext
  mailContext?: FeedbackMailContext
  /** The folder with one folder for each user. Given only when the user's database shall go with the logs. */
  cacheRootDir?: string
  activeUserId?: string | null
  /** Where the reports on hangs lie. */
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
  /** When it was listed. What is written later stays out. */
  bytes: number
}>

/** What had to stay out, so that a reader of the archive knows whether its logs are complete. */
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
  /** Of the enclosed files before they were compressed. */
  rawBytes: number
  sizeCap: SizeCapRecord
}>
