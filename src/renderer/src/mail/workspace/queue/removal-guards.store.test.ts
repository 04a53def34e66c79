/*
 * Checks that a removal does not run twice by accident, and that the toast about it can take it
 * back. The guard tests pass in their own `run` functions and so decide whether a removal
 * succeeds, waits or fails. The undo tests replace `undoRemoval` to record the requests or to
 * fail, and press the button through the toast list. Each test opens its own workspace first,
 * since both parts keep their state for the signed-in user.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { UndoRemovalRequest } from '#shared/types/op-queue.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { REMOVAL_REPEAT_GUARD_MS, runRemovalOnce } from './removal-once.ts'
import { offerRemovalUndo } from './removal-undo.ts'

const succeed = async () => true
/**
 * Takes the first toast, which is the newest, and returns the promise of its handler so that a
 * test can wait for the undo.
 */
const clickUndo = () => useAppToast().toasts.value[0]?.action?.onClick()

const OFFER = {
  undo: { kind: 'archive', scope: 'message' },
  receipt: { opIds: ['op'] },
  count: 2,
  restoreItems: [{ emailId: 'a', restoreFolderId: 'inbox' }, { emailId: 'b' }],
  undoRemoval: succeed,
} as const

test('a removal of the same kind is dropped only right after a success of the same user', async () => {
  const { main, settle } = await openWorkspace()
  await settle()
  // The clock stands still, so the calls below fall within the guard time however slowly the test
  // runs.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000)
  onTestFinished(() => clock.mockRestore())

  // A result of false records no time, so the next archive runs. Its success at 1000 then blocks
  // an archive of other messages, but not a delete, as times are kept by kind.
  await runRemovalOnce(['a'], async () => false, 'archive')
  expect(await runRemovalOnce(['a'], succeed, 'archive')).toBe(true)
  expect(await runRemovalOnce(['b'], succeed, 'archive')).toBeNull()
  expect(await runRemovalOnce(['b'], succeed, 'delete')).toBe(true)
  // 1300 - 1000 is 300, which is no longer less than the guard time. This success records 1300, so
  // the archive of `d` at the same moment runs only because the sign-out has brought a new state.
  clock.mockReturnValue(1000 + REMOVAL_REPEAT_GUARD_MS)
  expect(await runRemovalOnce(['c'], succeed, 'archive')).toBe(true)
  main.signOut()
  expect(await runRemovalOnce(['d'], succeed, 'archive')).toBe(true)
})

test('the same messages are not removed twice at once, and can be removed again after a failure', async () => {
  await openWorkspace()
  const run = Promise.withResolvers<boolean>()
  const first = runRemovalOnce(['a', 'b'], () => run.promise)
  // The ids are sorted into one key, so their order makes no difference. `a` alone gives another
  // key and runs.
  expect(await runRemovalOnce(['b', 'a'], succeed)).toBeNull()
  expect(await runRemovalOnce(['a'], succeed)).toBe(true)
  // The failure reaches the caller, and the key is still removed, which allows the last call.
  run.reject(new Error('refused'))
  await expect(first).rejects.toThrow('refused')
  expect(await runRemovalOnce(['a', 'b'], succeed)).toBe(true)
})

test('an undo names the folder to which messages or a conversation return, and reports a failure', async () => {
  const { main } = await openWorkspace()
  const requests: UndoRemovalRequest[] = []
  // `push` returns the new length, so the first undo reports success and the second one a failure.
  const undoRemoval = async (request: UndoRemovalRequest) => requests.push(request) === 1
  const thread = { threadId: 't', accountId: 'account', sourceFolderId: 'work' }

  offerRemovalUndo({ ...OFFER, undoRemoval })
  await clickUndo()
  offerRemovalUndo({ ...OFFER, undoRemoval, count: 1, undo: { kind: 'delete', scope: 'thread', thread } })
  await clickUndo()

  // The offer has no folder for `b`. The request says so with null.
  const items = [
    { emailId: 'a', restoreFolderId: 'inbox' },
    { emailId: 'b', restoreFolderId: null },
  ]
  expect(requests).toEqual([
    { kind: 'archive', opIds: ['op'], source: 'toolbar', items },
    { kind: 'delete', opIds: ['op'], source: 'toolbar', thread: { threadId: 't', restoreFolderId: 'work' } },
  ])
  expect(main.toastTexts()).toEqual(['That could not be undone.', 'Message deleted', '2 messages archived'])
})

test('no undo is offered when nothing was removed, and none is left after a sign-out', async () => {
  const { main } = await openWorkspace()
  expect(offerRemovalUndo({ ...OFFER, count: 0 })).toBeNull()
  expect(offerRemovalUndo({ ...OFFER, receipt: { opIds: [] } })).toBeNull()

  offerRemovalUndo({ ...OFFER, undoRemoval: async () => false })
  // The undo starts before the sign-out and fails after it, so its error must not appear to the
  // next user.
  const undoing = clickUndo()
  main.signOut()
  await undoing
  expect(main.toastTexts()).toEqual([])
})
