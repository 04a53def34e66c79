/*
 * Follows a file that the agent has produced from a conversation to the place where it is shown.
 * The first test lets a registered calendar preview accept or refuse the draft, and expects the
 * dialog only after a refusal. The second opens, hides and closes the dialog, and checks which
 * parts of its state survive each step.
 */
import { getActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import type { CalendarDraft } from '#renderer/core/ports/calendar-agent-port.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useAgentFileModalStore } from './agent-file-modal-store.ts'
import { createQorcalAgentPort } from './calendar-port.ts'

const ACTION = 'dinner.qorcal'

/** A conversation in which the agent has proposed an event. */
const openProposal = async () => {
  const { agent, main, open } = await openConversations()
  agent.scenes.push({
    name: 'dinner',
    play: turn => turn.deliver([{ path: ACTION, content: 'Dinner at eight' }]),
  })
  const conversation = open()
  conversation.startNew('dinner')
  // The project id is needed for opening the file, and the turn must have ended before the file is
  // asked for.
  const projectId = await waitFor('the project', () => conversation.projectId.value)
  await conversation.untilIdle()
  const modal = useAgentFileModalStore()
  return {
    main,
    modal,
    projectId,
    openAction: () => modal.openProducedFile(projectId, { name: ACTION }, null, true),
  }
}

test('when the calendar itself shows a proposed event, the dialog does not even flash', async () => {
  const { main, modal, projectId, openAction } = await openProposal()
  const pinia = getActivePinia()
  if (!pinia) throw new Error('The window has no stores')
  const port = createQorcalAgentPort(pinia)
  const drafts: CalendarDraft[] = []
  let takesDrafts = true
  // `push` returns the new length, so an accepted draft yields true. A refusal yields false and
  // records nothing.
  const remove = port.registerCalendarDraftPreview?.(draft => takesDrafts && drafts.push(draft) > 0)
  const text = main.holdNext('homeFetchFileText')
  const opening = openAction()
  // The answer exists but is still held back here, so the next check sees the dialog's state in
  // the middle of opening.
  await text.answered
  expect(modal.isOpen).toBe(false)
  text.release()
  expect([await opening, modal.isOpen, drafts]).toEqual([
    'opened',
    false,
    [{ content: 'Dinner at eight', projectId, path: ACTION }],
  ])

  takesDrafts = false
  expect([await openAction(), modal.isOpen, modal.file?.name]).toEqual(['opened', true, ACTION])

  takesDrafts = true
  // The first preview would accept again, so a second draft would show that it was still asked.
  // The count stays at 1 and the dialog opens.
  modal.registerCalendarDraftPreview(() => false)
  remove?.()
  await openAction()
  expect([modal.isOpen, drafts.length]).toEqual([true, 1])
  port.closeAgentFileModal()
  await expect.poll(() => modal.isOpen).toBe(false)
})

test('the dialog keeps its file while the user works with the agent, and forgets a chat that has closed', async () => {
  const { modal, openAction } = await openProposal()
  // Two functions that do the same but differ in identity: clearing with `other` must leave
  // `receive` in place.
  const [receive, other] = [() => {}, () => {}]
  modal.open({ name: 'page.html', content: '<p>' }, receive)
  modal.toggleSource()
  modal.hideForAgentHandoff()
  expect([modal.isOpen, modal.file?.name, modal.showSource]).toEqual([false, 'page.html', true])
  modal.clearAgentReceiver(other)
  expect(modal.agentReceiver).toBe(receive)
  modal.clearAgentReceiver(receive)
  expect(modal.agentReceiver).toBeNull()
  await openAction()
  expect([modal.isOpen, modal.file?.name, modal.showSource]).toEqual([true, ACTION, false])
  modal.close()
  expect([modal.isOpen, modal.file]).toEqual([false, null])
})
