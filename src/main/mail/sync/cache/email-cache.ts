// Writes pages and single messages of the server into the mail database, and reads them. It holds no copy of the mail:
// it adds account leases, the rule that files a message, a few recent bodies, and a guard against undoing a deletion.

import { joinOperations } from '#shared/join-operations.ts'
import { accountData } from './account-data.ts'
import { type CacheCollaborators, createCacheContext } from './cache-context.ts'
import { listLoading } from './list-loading.ts'
import { listWindows } from './list-windows.ts'
import { messageReads } from './message-reads.ts'
import { messageWrites } from './message-writes.ts'

const createOperations = joinOperations({
  accountData,
  listLoading,
  listWindows,
  messageReads,
  messageWrites,
})

export type EmailCache = ReturnType<typeof createOperations>

export const createEmailCache = (collaborators: CacheCollaborators): EmailCache =>
  createOperations(createCacheContext(collaborators))
