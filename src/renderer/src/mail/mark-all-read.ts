import { getLogger } from '#renderer/core/logger.ts'
import type { UserScope } from '#renderer/core/user-scope.ts'
import { messageOf } from '#shared/outside-values.ts'
import { useMail } from './mail-facade.ts'
import type { MarkAllReadTarget } from './sidebar/folder-menu.ts'

/** Marks a folder as read, after the user has confirmed it. Shows a toast when that fails. */
export const markWholeFolderRead = async (target: MarkAllReadTarget, user: UserScope): Promise<void> => {
  const mail = useMail()
  const tellFailure = user.prepareFailure()
  try {
    if (target.kind === 'aggregate') await mail.markAggregateFolderRead({ folderKey: target.folderKey })
    else await mail.markFolderRead({ accountId: target.accountId, folderId: target.folderId })
  } catch (error) {
    getLogger('Mail').warn(`[Mail] mark all read failed reason:${messageOf(error)}`)
    tellFailure('mail.markAllRead.failed')
  }
}
