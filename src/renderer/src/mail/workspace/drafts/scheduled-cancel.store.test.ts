/*
 * Drives the cancelling of scheduled messages against a main process that answers only when the
 * test lets it, so that a second request comes while the first is still open.
 */
import { expect, test } from 'vitest'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

test('a scheduled message is cancelled once at a time, and a text that is lost is not called saved', async () => {
  const { main, workspace, gmail, settle, store } = await openWorkspace()
  await settle()
  store.activeAccountId = gmail.accountId
  let answer = Promise.withResolvers<unknown>()
  main.intercept('cancelScheduled', () => answer.promise)
  const cancelling = workspace.onCancelScheduled('first')
  await workspace.onCancelScheduled('second')
  answer.resolve({ success: true, data: { outcome: 'cancelled', email: null, retreatFailed: true } })
  await cancelling
  // The interceptor reads `answer` at each call, so the third request gets this promise. Its
  // outcome `gone` adds no toast.
  answer = Promise.withResolvers()
  answer.resolve({ success: true, data: { outcome: 'gone' } })
  await workspace.onCancelScheduled('third')
  expect(main.callsOf('cancelScheduled')).toMatchObject([
    { scheduledActionId: 'first' },
    { scheduledActionId: 'third' },
  ])
  expect(main.toastTexts()).toEqual([
    'The message will not be sent, but it could not be put back into Drafts.',
  ])
})
