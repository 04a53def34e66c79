// The rules for a new folder, wherever the user creates one: which names are valid, and how a refusal is explained.

import { localizedFailure } from '#renderer/core/failure-text.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { MAX_FOLDER_NAME_LENGTH } from '#shared/mail/limits.ts'
import { MailIpcError } from './mail-error.ts'

export type NewFolderName =
  | Readonly<{ kind: 'ok'; name: string }>
  | Readonly<{ kind: 'cancel' }>
  | Readonly<{ kind: 'error'; errorKey: string }>

const REFUSAL_CODES = [
  'DUPLICATE_NAME',
  'INVALID_NAME',
  'MAX_DEPTH_EXCEEDED',
  'PERMISSION_DENIED',
  'PROVIDER_ERROR',
]

export const validateNewFolderName = (typed: string): NewFolderName => {
  const name = typed.trim()
  if (!name) return { kind: 'cancel' }
  if (name.includes('/')) return { kind: 'error', errorKey: 'mail.sidebar.folderNameNoSlash' }
  if (name.length > MAX_FOLDER_NAME_LENGTH)
    return { kind: 'error', errorKey: 'mail.sidebar.folderNameTooLong' }
  return { kind: 'ok', name }
}

/** Codes of errors without a text for the user. An IMAP server's refusal has such a text. */
const UNANSWERED =
  /^(?:ENETWORK|EOFFLINE|ENETDOWN|ETIMEDOUT|HTTP_\d+|provider_unavailable|mailbox_busy|closed|ipc_error)$/i

/** The codes of an account that accepts no requests now. Their texts are for the log, not for the user. */
const CLOSED_MAILBOX_CODES = [
  'needs_reauth',
  'credential_unavailable',
  'account_removed',
  'account_not_connected',
  'tenant_resource_disabled',
  'provider_throttled',
  'rate_limited',
]

/** The text for a folder that could not be created. A refusal with any other code shows the server's own words. */
export const folderCreateFailText = (error: unknown): string => {
  const fallback = i18n.global.t('mail.sidebar.folderCreateFailed')
  if (!(error instanceof MailIpcError) || !error.code || !error.message) return fallback
  return UNANSWERED.test(error.code) || CLOSED_MAILBOX_CODES.includes(error.code)
    ? localizedFailure(error, fallback, '[Folders] create', error.code)
    : error.message
}

/** Reports the start and end of `create` as usage events. `depth` counts from 1 at the account's root. */
export const trackFolderCreation = async <Created>(
  use: Readonly<{ depth: number; provider: string }>,
  create: () => Promise<Created>,
): Promise<Created> => {
  const startedAt = Date.now()
  mailTelemetry.folderCreateStarted(use)
  try {
    const created = await create()
    mailTelemetry.folderCreateSucceeded({ ...use, durationMs: Date.now() - startedAt })
    return created
  } catch (error) {
    const reason = folderCreateFailReason(error)
    mailTelemetry.folderCreateFailed({ ...use, durationMs: Date.now() - startedAt, reason })
    throw error
  }
}

const folderCreateFailReason = (error: unknown): string => {
  const code = error instanceof MailIpcError ? error.code : undefined
  return code && REFUSAL_CODES.includes(code) ? code.toLowerCase() : 'other'
}
