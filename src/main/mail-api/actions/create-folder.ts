/*
 * Creates a mail folder and returns it in the app's own folder shape. The direct connection of
 * this device is offered the job first, and what it serves is final. Otherwise the kind of account
 * id decides between the backend's IMAP path and its provider path. An answer without a usable
 * folder becomes a `MailApiError` on each route, so callers need no check for a missing one.
 */
import { getLogger } from '#main/foundation/logger.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { Folder } from '#shared/types/account.ts'
import type { NewFolder } from '#shared/types/mail-changes.ts'
import { imapAccountPath } from '../accounts/paths.ts'
import { folderProjection } from '../direct/imap/folder-roles.ts'
import type { NativeImap } from '../direct/native-imap.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { _unwrapImapSmtp, unwrapAnswer } from '../transport/envelope.ts'
import { parseFolder } from '../wire/account.ts'
import { _parseImapFolder } from '../wire/imap-folder.ts'

/**
 * Applies to the backend's IMAP route alone; the provider request passes no timeout.
 */
const IMAP_FOLDER_TIMEOUT_MS = 30_000

const log = getLogger('main')

export const folderCreation = (api: MailApi) => ({
  async createFolder(folder: NewFolder): Promise<Folder> {
    const { accountId } = folder
    // A falsy result means that the device did not serve the account. An error is not caught here,
    // so a failed creation is not repeated through the backend.
    const served = await api.direct._direct(accountId, 'createFolder', imap => createOnDevice(imap, folder))
    if (served) return served.value
    return isImapAccountId(accountId) ? createImapSmtpFolder(api, folder) : createProviderFolder(api, folder)
  },
})

const createOnDevice = async (
  imap: NativeImap,
  { folderName, parentFolderId }: NewFolder,
): Promise<Folder> => {
  // An empty parent id counts as no parent, hence `||` and not `??`.
  const path = await imap.createFolder(folderName, parentFolderId || undefined)
  // The list has to be read after the creation, and the folder is found by the exact path that the
  // creation returned.
  const listed = (await imap.folders()).find(folder => folder.path === path)
  // Returns the listed folder with its real parent: many servers put every new folder below the inbox.
  const folder = listed && _parseImapFolder(folderProjection(listed))
  // Also reached when the listed folder cannot be parsed. The folder may exist on the server by
  // then.
  if (!folder) throw new MailApiError({ message: 'Created folder could not be listed' })
  return folder
}

const createImapSmtpFolder = async (
  { transport }: MailApi,
  { accountId, folderName, parentFolderId }: NewFolder,
): Promise<Folder> => {
  const action = 'createImapSmtpFolder'
  const path = imapAccountPath(accountId, '/folders')
  const body = { name: folderName, parent_folder_id: parentFolderId || null }
  const client = await transport.post(action, path, body, { timeout: IMAP_FOLDER_TIMEOUT_MS })
  const folder = _parseImapFolder(_unwrapImapSmtp(client, action).folder)
  if (folder) return folder
  throw new MailApiError({ message: `${action}: server returned no folder`, code: 'invalid_response' })
}

/** The backend creates folders only for Outlook. Its refusals have a code and a message that can be shown. */
const createProviderFolder = async (
  { transport, gates }: MailApi,
  { accountId, folderName, parentFolderId }: NewFolder,
): Promise<Folder> => {
  const action = 'createFolder'
  const body = { account_id: accountId, folder_name: folderName, parent_folder_id: parentFolderId || null }
  const client = await transport.post(action, '/api/vu-zodar/mailbox/folder/create', body)
  // Runs on the raw answer before it is unwrapped, so that throttling is not reported as a missing
  // folder.
  gates._assertNotThrottled(client, action)
  const folder = parseFolder(unwrapAnswer(client, action).folder)
  // A folder without an id is refused too, since later requests name a folder by its id.
  if (folder?.id) return folder
  log.warn(`[MailApi] ${action} missing_folder`, { accountId: shortHash(accountId) })
  throw new MailApiError({ message: `${action}: server returned no folder` })
}
