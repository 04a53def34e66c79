import { expect, onTestFinished, test } from 'vitest'
import { moveToFolderBatchAwaitOutcome } from '#main/mail/mailbox/changes/batch-actions.ts'
import { createFolder } from '#main/mail/mailbox/changes/folder-creation.ts'
import { listLocalWindow } from '#main/mail/mailbox/lists/local-window.ts'
import { openMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { OneClickTidyService } from './service.ts'
import { configureOneClickTidyGate } from './tidy-gate.ts'

const MOVE = 'POST /api/vu-zodar/emails/move-to-folder-batch'

test('an undo also brings back mail whose move the server has not answered yet', async () => {
  configureOneClickTidyGate({ readSetting: () => true, isDogfood: async () => true })
  onTestFinished(() => configureOneClickTidyGate({ readSetting: () => false, isDogfood: async () => false }))
  const { auth, environment, backend, mail, mailbox, pull, untilSettled } = await openMailCalls()
  const server = mail.of('outlook')
  const { accountId } = server
  const folderId = server.folderId('inbox')
  const tidy = new OneClickTidyService({
    auth,
    environment,
    getAccount: id => mailbox.accounts.get(id),
    listLocal: request => listLocalWindow(mailbox, request),
    canCreateFolder: () => true,
    createFolder: folder => createFolder(mailbox, folder),
    moveBatch: move => moveToFolderBatchAwaitOutcome(mailbox, { ...move, timeoutMs: 1 }),
    onProgress: () => {
      throw new Error('The window is gone')
    },
  })
  const emailIds = ['Larch 1', 'Larch 2'].map(subject => server.deliver({ subject }).id)
  await pull(accountId, folderId)
  const { planId, groups } = await tidy.plan({
    accountId,
    folderId,
    scope: 'year',
    newFolderNames: ['Larch'],
    requestId: 'plan',
  })
  const placesOnServer = () => emailIds.map(id => server.find(id)?.folderIds[0])

  const held = Promise.withResolvers<void>()
  backend.faults.plan(MOVE, { heldUntil: held.promise })
  const selections = groups.map(group => ({ folderId: group.folderId, emailIds }))
  const applied = await tidy.apply({ planId, selections, requestId: 'apply' })
  expect(applied).toMatchObject({
    moved: 0,
    pending: 2,
    failed: [],
    destinations: [{ folderName: 'Larch', count: 2 }],
  })
  await waitFor('the move to be asked for', () => backend.requests.to(MOVE).length === 1)
  expect(await tidy.undo(planId)).toMatchObject({ failed: 0 })
  held.resolve()
  await untilSettled()
  expect(placesOnServer()).toEqual([folderId, folderId])

  // The plan can be applied again, and the folder is there already.
  expect(await tidy.apply({ planId, selections })).toMatchObject({ failed: [], createdFolders: 0 })
  await untilSettled()
  expect(placesOnServer()).toEqual([applied.destinations[0]?.folderId, applied.destinations[0]?.folderId])
})
