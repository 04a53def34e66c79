// Reads the texts in which the updater reports a failure: it gives no codes.

import { DownloadCancelledError } from '#platform/updater/updater-errors.ts'

/** Undefined when the failure was not caused by a server's response. */
export const parseDownloadHttpStatus = (text: string): number | undefined => {
  const [, status] = /\bHTTP status (\d{3})\b/.exec(text) ?? []
  return status === undefined ? undefined : Number(status)
}

/** Whether the same request would only bring the same response. */
export const isDeterministicDownloadStatus = (status: number | undefined): status is number =>
  status !== undefined && status >= 400 && status < 500 && status !== 408 && status !== 429

/** Whether the feed has answered that there is no newer version. */
export const isNoUpdateMessage = (text: string): boolean => parseDownloadHttpStatus(text) === 204

export const isCancellation = (error: Error): boolean =>
  error instanceof DownloadCancelledError || /cancelled/i.test(error.message)

export const isReadOnlyVolumeError = (text: string): boolean =>
  /\berofs\b|read-only (?:volume|file system)/i.test(text)

/** The system asked for an administrator, and the user closed the prompt or was not allowed to confirm it. */
export type DeclineCode = '-60006' | '-60005'

export const authDeclineCode = (text: string, detail = ''): DeclineCode | undefined => {
  const all = `${text} ${detail}`
  if (/-60006(?!\w)|errAuthorizationCanceled/.test(all)) return '-60006'
  return /-60005(?!\w)|errAuthorizationDenied/.test(all) ? '-60005' : undefined
}

const INSTALL_ERROR_CLASSES = [
  ['permission_denied', /\b(?:eacces|eperm)\b|access is denied|permission denied/],
  ['installer_missing', /\benoent\b|no such file|cannot find/],
  ['file_locked', /\bebusy\b|being used by another|locked/],
  ['spawn_failed', /spawn|launchd|smjobsubmit|shipit/],
  ['read_only', /read-only|readonly/],
] as const

/** Sorts a failure into a class for usage events: its text often contains the path of the user's own folder. */
export const classifyInstallError = (text: string): string =>
  INSTALL_ERROR_CLASSES.find(([, words]) => words.test(text.toLowerCase()))?.[0] ?? 'other'
