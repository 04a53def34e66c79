import { expect, test } from 'vitest'
import { GROUP_FOLDER_PREFIX, isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

test('an answer from the window of a group message goes to the group', async () => {
  const { workspace, outlook, sync, settle } = await openWorkspace()
  const folderId = outlook.folders.find(({ id }) => isGroupFolderId(id))?.id ?? ''
  const { accountId } = outlook
  const { id: emailId } = outlook.deliver({ subject: 'Plan', folderIds: [folderId] })
  await settle()
  await sync(outlook, folderId)
  await workspace.replyFromDetachedWindow({ mode: 'reply', emailId, accountId, folderId })
  await expect
    .poll(() => workspace.state.composer?.originMail)
    .toMatchObject({
      id: emailId,
      groupId: folderId.slice(GROUP_FOLDER_PREFIX.length),
      htmlBody: expect.any(String),
    })
})
