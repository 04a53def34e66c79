// Stops requests for folders that the server has refused for an account.

import { getLogger } from '#main/foundation/logger.ts'
import { recordOf } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { MailApiError } from '../mail-api-error.ts'
import type { FinishedRequest } from '../transport/envelope.ts'
import { getFolderIdRejectionCode, registerFolderIdRejection } from './folder-id-gate.ts'
import { createHandlerSlot } from './handler-slot.ts'

type FolderId = string | undefined

/** The server's codes for a folder that does not belong to the account. */
const TERMINAL_FOLDER_ID_CODES = ['invalid_folder_id', 'foreign_folder_id', 'folder_not_in_account'] as const

const log = getLogger('main')

const rejectedError = (action: string, code: string): MailApiError =>
  new MailApiError({
    message: `${action}: folder_id rejected for this account (${code})`,
    code,
    httpStatus: 400,
    retryable: false,
  })

export const folderGates = () => {
  const rejected =
    createHandlerSlot<[accountId: string, folderId: string, code: string]>('onFolderIdRejected')
  return {
    /** Call this before the request, with the id that is really sent. */
    _assertFolderIdNotRejected(accountId: string, folderId: FolderId, action: string): void {
      const code = getFolderIdRejectionCode(accountId, folderId)
      if (code === undefined) return
      log.warn(`[MailApi] ${action} short_circuited`, {
        accountId: shortHash(accountId),
        folderId,
        reason: 'folder_id_rejected',
        code,
      })
      throw rejectedError(action, code)
    },

    /** Blocks only this folder. The others of the account continue. */
    _assertFolderIdAccepted(
      client: FinishedRequest,
      accountId: string,
      folderId: FolderId,
      action: string,
    ): void {
      if (client.status !== 400 || !folderId) return
      const { error_code: errorCode, bucket, status, error } = recordOf(client.data)
      const code = TERMINAL_FOLDER_ID_CODES.find(known => [errorCode, bucket, status, error].includes(known))
      if (!code) return
      if (registerFolderIdRejection(accountId, folderId, code)) {
        log.warn(
          `[MailApi] ${action} folder_id_rejected status:400 account_id:${shortHash(accountId)} folder_id:${folderId} code:${code} gating pair, refreshing folders`,
        )
        rejected.notify(accountId, folderId, code)
      }
      throw rejectedError(action, code)
    },

    setFolderIdRejectedHandler: rejected.install,
  }
}
