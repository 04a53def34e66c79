/*
 * Delivers one message into several folders, opens it from the inbox and follows one of its chips.
 * The chips depend on both the open message and the shown folder, so they are read before and
 * after the switch.
 */
import { expect, test } from 'vitest'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

test('the open message names its other folders once, and leads to them', async () => {
  const { workspace, store, gmail, sync, settle } = await openWorkspace()
  await settle()
  const [inbox, labels] = [
    gmail.folderId('inbox'),
    gmail.folders.filter(({ wellKnownName }) => !wellKnownName),
  ]
  const [first, second] = labels
  if (!first || !second) throw new Error('The sample lacks labels')
  // The ids repeat the first label and end with one that belongs to no folder; neither may lead to
  // a chip of its own.
  const sent = gmail.deliver({
    subject: 'Railing',
    folderIds: [inbox, first.id, second.id, first.id, 'gone'],
  })
  workspace.navigateToView(gmail.accountId, inbox)
  await settle()
  await sync(gmail, inbox)
  await expect.poll(() => store.emails.map(({ id }) => id)).toContain(sent.id)
  for (const row of store.emails) await workspace.selectEmail(row)
  await settle()
  expect(workspace.detailFolderChips.map(({ folderId }) => folderId)).toEqual([first.id, second.id])

  workspace.onDetailOpenFolder(second.id)
  await settle()
  expect([store.activeAccountId, store.activeFolderId]).toEqual([gmail.accountId, second.id])
  expect(workspace.detailFolderChips.map(({ folderId }) => folderId)).not.toContain(second.id)
})
