// Connects to one IMAP account. The session owns the connections and the list of folders; its operations are
// in files by subject, which are listed here.

import type { ImapFlow } from 'imapflow'
import { joinOperations } from '#shared/join-operations.ts'
import type { NativeImap } from '../native-imap.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { createNativeSmtp } from '../smtp/smtp-sender.ts'
import { changeMessages } from './change-messages.ts'
import { MailConnectionPool } from './connection-pool.ts'
import { earlierMembers } from './earlier-members.ts'
import { createFolderList } from './folder-list.ts'
import { connectImap } from './imap-connect.ts'
import { listFolder } from './list-folder.ts'
import { readMessage } from './read-message.ts'
import { readThread } from './read-thread.ts'
import { createRunReading } from './row-reader.ts'
import { searchFolders } from './search-folders.ts'
import { sentCopies } from './sent-copy.ts'
import { createTimedRun } from './timed-run.ts'

const createOperations = joinOperations({
  changeMessages,
  earlierMembers,
  listFolder,
  readMessage,
  readThread,
  searchFolders,
  sentCopies,
})

/**
 * Connects at its first operation. `onNeedsReauth` is called by the refused login that blocks the account.
 */
export const createNativeImap = (
  credentials: MailCredentials,
  onNeedsReauth?: (accountId: string) => void,
  copiesFolder?: string,
): NativeImap => {
  const pool: MailConnectionPool<ImapFlow> = new MailConnectionPool(() =>
    connectImap({ credentials, poolStats: () => pool.stats(), onNeedsReauth }),
  )
  const _run = createTimedRun(pool, credentials.account_id)
  const folderList = createFolderList(credentials.account_id, _run)
  const { folders, createFolder, destination, resolveFolder, _invalidateFolders } = folderList
  const context = { credentials, _run, _runReading: createRunReading(credentials, _run), ...folderList }
  const operations = createOperations(context)
  const dropFreeConnections = () => pool.dropFree()
  const smtp = createNativeSmtp({ credentials, dropFreeConnections, ...operations }, copiesFolder)
  return {
    credentials,
    smtp,
    folders,
    createFolder,
    destination,
    resolveFolder,
    ...operations,
    dropFreeConnections,
    forgetFolders: _invalidateFolders,
    close() {
      smtp.close()
      pool.close()
      _invalidateFolders()
    },
  }
}

/** Returns the provider's profile, for usage events. */
export const nativeProfileOf = (imap: NativeImap): string => imap.credentials.profile
