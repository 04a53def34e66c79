// The errors of the updater. The application recognises them by their text, so none contains a path or words of a
// server.

import { getSystemErrorMessage } from 'node:util'

export class UpdaterError extends Error {
  override readonly name: string = 'UpdaterError'
}

export class DownloadCancelledError extends UpdaterError {
  override readonly name = 'DownloadCancelledError'

  constructor() {
    super('The download was cancelled')
  }
}

/** Thrown for an archive that would fail here every time. */
export class UnfitReleaseError extends UpdaterError {
  override readonly name = 'UnfitReleaseError'
}

/** Describes a failure: "The download stopped: ENOSPC: no space left on device". The original stays as the cause. */
export const failureOf = (step: string, error: unknown): UpdaterError => {
  if (error instanceof UpdaterError) return error
  return new UpdaterError(`${step}: ${reasonOf(error)}`, { cause: error })
}

const reasonOf = (error: unknown): string => {
  if (!(error instanceof Error)) return 'unknown reason'
  const { code, errno } = error as NodeJS.ErrnoException
  if (typeof code !== 'string') return error.cause ? reasonOf(error.cause) : error.name
  // The numbers of zlib mean something else: a damaged answer would be reported as "no such process".
  const isOfSystem = typeof errno === 'number' && !code.startsWith('Z_')
  return isOfSystem ? `${code}: ${getSystemErrorMessage(errno)}` : code
}
