/*
 * Runs the cancel handler of an opened workspace against intercepted main process answers, then
 * checks which calls went out and which toasts came up.
 */
import { expect, test } from 'vitest'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

test('each scheduled message is cancelled once, and a lost text is not reported as saved', async () => {
  const { main, workspace, gmail, settle, store } = await openWorkspace()
  await settle()
  store.activeAccountId = gmail.accountId
  // The answer for 'first' is held back by hand, so that the second request for it arrives while
  // the first is still running.
  const answer = Promise.withResolvers<unknown>()
  main.intercept('cancelScheduled', (_answer, cancel) =>
    (cancel as { scheduledActionId: string }).scheduledActionId === 'first'
      ? answer.promise
      : { success: true, data: { outcome: 'gone' } },
  )
  const cancelling = workspace.onCancelScheduled('first')
  await workspace.onCancelScheduled('first')
  await workspace.onCancelScheduled('second')
  // With retreatFailed the outcome 'cancelled' must not give the usual success toast. The 'gone'
  // answer for 'second' gives none, so one text is left.
  answer.resolve({ success: true, data: { outcome: 'cancelled', email: null, retreatFailed: true } })
  await cancelling
  expect(main.callsOf('cancelScheduled')).toMatchObject([
    { scheduledActionId: 'first' },
    { scheduledActionId: 'second' },
  ])
  expect(main.toastTexts()).toEqual([
    'The message will not be sent, but it could not be put back into Drafts.',
  ])
})
