/*
 * Checks what happens to a message being written when its draft disappears from the server. Each
 * test starts from a draft that was saved once and so has an id, then pushes a removal as if
 * another device had deleted it. The composer must close during that push, while a send or
 * schedule that is already under way must still reach the user as an undo offer or a single toast.
 */
import { expect, test } from 'vitest'
import type { Departure } from '#renderer/compose/composer-context.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'
import { openComposing } from '#tests/support/store/open-composing.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const openSavedDraft = async () => {
  const composing = await openComposing()
  const { workspace, gmail, compose, write, main } = composing
  await compose('new')
  write('Plan', { to: ['ada@post.example'], body: '<p>Hello</p>' })
  await workspace.triggerSave()
  // The id is read at the time of the call, so the push names the draft that is open then.
  const deleteElsewhere = (): void => {
    const emailId = workspace.state.composerEmailId ?? ''
    main.push('onEmailRemoved', { accountId: gmail.accountId, emailId })
  }
  return { ...composing, deleteElsewhere }
}

test('a send can still be undone when another device deletes the draft meanwhile', async () => {
  const { world, main, workspace, send, deleteElsewhere } = await openSavedDraft()
  await world.config.setUndoSendDelaySeconds(30)
  // Holding the answer keeps the send running, so the removal arrives before the send has a
  // result.
  const answer = main.holdNext('send')
  const sent = send()
  deleteElsewhere()
  expect(workspace.state.composer).toBeNull()
  answer.release()
  await sent
  await waitFor('the offer to undo', () => workspace.hasPendingSend)
})

test('a message that was scheduled although its request seemed to fail is reported once its draft is removed', async () => {
  const { main, gmail, store, workspace, deleteElsewhere } = await openSavedDraft()
  const composer = workspace.composerRef
  if (!composer) throw new Error('Nothing is being written')
  const scheduledAt = '2030-05-04T08:00:00Z'
  const scheduled = { scheduledActionId: 'later', accountId: gmail.accountId, scheduledAt } as ScheduledEmail
  // No send is running here, so the removal handler itself asks the composer for a late schedule
  // and reports it.
  workspace.composerRef = { ...composer, findLateSchedule: async () => scheduled }
  store.markSelectedById(workspace.state.composerEmailId ?? '', null)
  deleteElsewhere()
  expect(workspace.state.composer).toBeNull()
  await expect.poll(main.toastTexts).toContainEqual(expect.stringContaining('May 4'))
})

test('a message whose draft is removed while it is being scheduled is reported once, and not as deleted', async () => {
  const { main, gmail, workspace, deleteElsewhere } = await openSavedDraft()
  const composer = workspace.composerRef
  if (!composer) throw new Error('Nothing is being written')
  const scheduled = {
    scheduledActionId: 'later',
    accountId: gmail.accountId,
    scheduledAt: '2030-05-04T08:00:00Z',
  }
  const answer = Promise.withResolvers<Departure>()
  workspace.composerRef = {
    ...composer,
    waitForSendEnd: () => answer.promise,
    // With `composerSending` set, the handler must not ask this. The stub still offers a schedule,
    // so asking would produce a second toast.
    findLateSchedule: async () => scheduled as ScheduledEmail,
  }
  workspace.state.composerSending = true
  deleteElsewhere()
  answer.resolve({ kind: 'scheduled', message: { ...scheduled, platform: 'gmail' } })
  await expect.poll(main.toastTexts).toEqual([expect.stringContaining('May 4')])
  // The poll above passes at the first toast, so a duplicate could still follow. Count again once
  // the window is idle.
  await waitFor('the window to rest', main.isIdle)
  expect(main.toastTexts().length).toBeLessThan(2)
})

test('the user is told that the open draft was deleted elsewhere, also while another account is shown', async () => {
  const { main, workspace, outlook, deleteElsewhere } = await openSavedDraft()
  // `preserveComposer` keeps the draft open while its account is out of view.
  workspace.navigateToView(outlook.accountId, outlook.folderId('inbox'), { preserveComposer: true })
  expect(workspace.state.composer).not.toBeNull()
  deleteElsewhere()
  expect([workspace.state.composer, main.toastTexts()]).toEqual([null, [expect.stringContaining('deleted')]])
})
