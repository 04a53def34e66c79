/*
 * Runs the tidy service against a test mail server to check what apply and undo report and where
 * the mail ends up when moves are slow, refused or overtaken by a deletion. Each test makes a plan
 * through the shared helper, then holds back or fails chosen requests while it applies and undoes
 * that plan. Results are compared at two places: the local list, which changes at once, and the
 * server, which is read after the held requests are released and everything has settled.
 */
import { expect, onTestFinished, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { moveRemainingBatchAwaitOutcome } from '#main/mail/mailbox/changes/batch-actions.ts'
import { createFolder } from '#main/mail/mailbox/changes/folder-creation.ts'
import { listLocalWindow } from '#main/mail/mailbox/lists/local-window.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { openMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { OneClickTidyService } from './service.ts'
import { configureOneClickTidyGate } from './tidy-gate.ts'

const MOVE = 'POST /api/vu-zodar/emails/move-to-folder-batch'

/** Makes a plan that files the whole inbox into a new folder. */
const planTidy = async (subjects: readonly string[], timeoutMs?: number, newFolderNames = ['Larch']) => {
  // The gate is set for the whole module rather than per service, so it is closed again when the
  // test ends.
  configureOneClickTidyGate({ readSetting: () => true, isDogfood: async () => true })
  onTestFinished(() => configureOneClickTidyGate({ readSetting: () => false, isDogfood: async () => false }))
  const opened = await openMailCalls()
  const { auth, environment, mail, mailbox, pull } = opened
  const server = mail.of('outlook')
  const { accountId } = server
  const folderId = server.folderId('inbox')
  // Keeps the waiting times that the service asks for, before the test's own timeout replaces
  // them.
  const waitsMs: number[] = []
  const tidy = new OneClickTidyService({
    auth,
    environment,
    getAccount: id => mailbox.accounts.get(id),
    listLocal: request => listLocalWindow(mailbox, request),
    canCreateFolder: () => true,
    createFolder: folder => createFolder(mailbox, folder),
    moveBatch: move => {
      waitsMs.push(move.timeoutMs)
      return moveRemainingBatchAwaitOutcome(mailbox, { ...move, ...(timeoutMs && { timeoutMs }) })
    },
    // Throws on purpose: a progress listener that fails must not stop a plan, an apply or an undo.
    onProgress: () => {
      throw new Error('The window is gone')
    },
  })
  const emailIds = subjects.map(subject => server.deliver({ subject }).id)
  // The plan is made from local mail, so the delivered messages have to be pulled first.
  await pull(accountId, folderId)
  const { planId, groups } = await tidy.plan({
    accountId,
    folderId,
    scope: 'year',
    newFolderNames,
    requestId: 'plan',
  })
  return {
    ...opened,
    accountId,
    folderId,
    trashId: server.folderId('trash'),
    tidy,
    planId,
    selections: groups.map(group => ({ folderId: group.folderId, emailIds })),
    emailIds,
    waitsMs,
    // Reads the server at the time of the call, so it can be used again after each change.
    placesOnServer: () => emailIds.map(id => server.find(id)?.folderIds[0]),
  }
}

test('an undo also returns mail whose move the server has not confirmed yet', async () => {
  const { backend, folderId, placesOnServer, planId, selections, tidy, untilSettled } = await planTidy(
    ['Larch 1', 'Larch 2'],
    1,
  )
  // With a timeout of 1 ms, apply gives up waiting while the server still holds the request. Both
  // messages are therefore pending, neither moved nor failed.
  const held = Promise.withResolvers<void>()
  backend.faults.plan(MOVE, { heldUntil: held.promise })
  const applied = await tidy.apply({ planId, selections, requestId: 'apply' })
  expect(applied).toMatchObject({
    moved: 0,
    pending: 2,
    failed: [],
    destinations: [{ folderName: 'Larch', count: 2 }],
  })
  // The undo must begin while the move is under way, so the request has to have reached the server
  // first.
  await waitFor('the move to be asked for', () => backend.requests.to(MOVE).length === 1)
  expect(await tidy.undo(planId)).toMatchObject({ failed: 0 })
  held.resolve()
  await untilSettled()
  expect(placesOnServer()).toEqual([folderId, folderId])

  // The plan can be applied again, and the folder already exists.
  expect(await tidy.apply({ planId, selections })).toMatchObject({ failed: [], createdFolders: 0 })
  await untilSettled()
  expect(placesOnServer()).toEqual([applied.destinations[0]?.folderId, applied.destinations[0]?.folderId])
})

test('mail for a second folder is not awaited while that for the first one is delayed', async () => {
  const opened = await planTidy(['Larch 1', 'Larch 2'], 1, ['Larch', 'Birch'])
  const { backend, emailIds, planId, tidy, untilSettled, waitsMs } = opened
  const held = Promise.withResolvers<void>()
  backend.faults.plan(MOVE, { heldUntil: held.promise })
  // One message goes to each new folder. The number in the placeholder id is the position of the
  // name in the list: 0 for Larch, 1 for Birch.
  const selections = emailIds.map((emailId, index) => ({
    folderId: `tidy-new:${index}`,
    emailIds: [emailId],
  }))
  expect(await tidy.apply({ planId, selections })).toMatchObject({ pending: 2, createdFolders: 2 })
  expect(await tidy.undo(planId)).toMatchObject({ failed: 0, pending: 2 })
  // Two moves belong to the apply and two to the undo. In each pair the first may wait, and once
  // it is delayed the second gets no waiting time. The undo starts afresh with a time of its own.
  expect(waitsMs.map(waitMs => waitMs > 0)).toEqual([true, false, true, false])
  held.resolve()
  await untilSettled()
})

test('mail whose move waits for a new sign-in counts as pending, and an undo returns it', async () => {
  const opened = await planTidy(['Larch 1', 'Larch 2'], 1000)
  const { accountId, backend, emailIds, folderId, planId, selections, shownIds, tidy } = opened
  // Every move request is answered with 401, so the server does not move the mail during this
  // test.
  backend.faults.plan(MOVE, { answer: json({ status: 'needs_reauth' }, 401) }, Infinity)
  expect(await tidy.apply({ planId, selections })).toMatchObject({ moved: 0, pending: 2, failed: [] })
  // The inbox is already empty locally although the server has refused the move.
  expect(await shownIds(accountId, folderId)).toEqual([])
  expect(await tidy.undo(planId)).toMatchObject({ failed: 0, pending: 2 })
  expect(await shownIds(accountId, folderId)).toEqual(emailIds.toSorted())
})

test('mail that the user has deleted since the plan was made stays in the trash, even after an undo', async () => {
  const opened = await planTidy(['Larch 1', 'Larch 2', 'Larch 3', 'Larch 4'])
  const { accountId, backend, call, emailIds, folderId, placesOnServer, planId, selections } = opened
  const { tidy, trashId, untilSettled } = opened
  // The fourth message is not named because it is the only one that is not deleted, and so the
  // only one that the undo should return.
  const [first = '', second = '', third = ''] = emailIds
  const remove = (emailId: string, from: string) =>
    dataOf(call.deleteBatch({ items: [{ emailId, accountId, folderId: from }] }))

  // Deleted between plan and apply: the apply skips it without counting it as failed, which leaves
  // three moves.
  await remove(first, folderId)
  await untilSettled()
  const applied = await tidy.apply({ planId, selections })
  expect(applied).toMatchObject({ moved: 3, failed: [] })

  // The selection still carries the placeholder id, so the real folder id has to come from the
  // result.
  const larch = applied.destinations[0]?.folderId ?? ''
  await remove(second, larch)
  await untilSettled()
  // The server has not been told about the last deletion yet.
  const held = Promise.withResolvers<void>()
  backend.faults.plan('POST /api/vu-zodar/emails/delete-batch', { heldUntil: held.promise })
  await remove(third, larch)
  // Only the fourth message is restored. The third is already deleted locally, and that has to
  // count even though the server does not know it yet.
  expect(await tidy.undo(planId)).toMatchObject({ restored: 1, failed: 0, pending: 0 })
  held.resolve()
  await untilSettled()
  expect(placesOnServer()).toEqual([trashId, trashId, trashId, folderId])
})
