/*
 * These tests walk through a small inbox with the list and message steps of the workspace and
 * check which message ends up open. `openInbox` builds the shared mail and returns two helpers:
 * `walk` takes steps and notes the open subject after each, and `idsOf` turns subjects into ids.
 * The expected arrays are therefore traces, in which a repeated subject means that a step led
 * nowhere. Other tests cover the place kept while writing, lists of which only a part is loaded,
 * and the neighbours of a message.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { openComposing } from '#tests/support/store/open-composing.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import type { MailListApi } from '../list/list-types.ts'
import { describeMailCommands } from './mail-commands.ts'
import type { Direction } from './workspace-context.ts'

/** Opens an inbox with A, B2, C and B1, the newest first. B2 is a reply to B1. */
const openInbox = async () => {
  const opened = await openWorkspace()
  const { gmail, store, sync, settle } = opened
  const deliver = (subject: string, ageMinutes: number) => ({
    subject,
    date: Date.now() - ageMinutes * 60_000,
  })
  // B1 has to be delivered first, because B2 needs it as `previous`. By age the messages are A (1
  // minute), B2 (2), C (3) and B1 (4), so with conversations the list has three rows: A, B2 and C.
  const previous = gmail.deliver(deliver('B1', 4))
  gmail.deliver(deliver('C', 3))
  gmail.deliver({ ...deliver('B2', 2), previous })
  gmail.deliver(deliver('A', 1))
  await sync(gmail, 'INBOX')

  /** Returns the open message after each step. */
  const walk = async (step: (direction: Direction) => unknown, ...directions: readonly Direction[]) => {
    const subjects = []
    for (const direction of directions) {
      step(direction)
      // Each step starts from the message that the one before has opened, so the opening has to
      // finish before the subject is noted.
      await settle()
      subjects.push(store.selection?.subject)
    }
    return subjects
  }
  // Looks only at the rows loaded at the time of the call. Without subjects it gives an empty set,
  // which the neighbour test uses for "skip nothing".
  const idsOf = (...subjects: readonly string[]) =>
    new Set(store.emails.filter(({ subject }) => subjects.includes(subject)).map(({ id }) => id))
  return { ...opened, walk, idsOf }
}

test('list steps stop once at a conversation, message steps walk through it, and neither wraps', async () => {
  const { workspace, store, walk } = await openInbox()
  // With nothing open, a step back starts at the last row, C. The step forward then stays on C,
  // and after B2 and A the last step stays on A. B1 does not appear, since its conversation is a
  // single row.
  expect(await walk(workspace.tryAdvanceListRow, -1, 1, -1, -1, -1)).toEqual(['C', 'C', 'B2', 'A', 'A'])
  store.clearSelection()
  // The same inbox by message: after B2 comes B1, the older member of its conversation, and only
  // then C.
  expect(await walk(workspace.smartScrollOrAdvance, 1, 1, 1, 1, 1)).toEqual(['A', 'B2', 'B1', 'C', 'C'])
})

test('after writing, the next step in the list starts from the message that was open, also when it was removed', async () => {
  const { workspace, store, gmail, sync, walk, idsOf } = await openInbox()
  const write = async (mode: 'new' | 'reply') => {
    // A reply names the open message as its origin, a new message has none. Both ways of writing
    // must keep the place in the list.
    await workspace.openComposer(mode, { origin: mode === 'reply' ? store.selection : null })
    workspace.onComposerClose()
  }
  await walk(workspace.tryAdvanceListRow, 1, 1)
  await write('new')
  expect(await walk(workspace.tryAdvanceListRow, 1, -1)).toEqual(['C', 'B2'])
  await write('reply')
  // The ids are collected before the first removal. The whole conversation goes, so the row from
  // which the next step starts is no longer in the list.
  for (const id of idsOf('B1', 'B2')) gmail.remove(id)
  await sync(gmail, 'INBOX')
  expect(await walk(workspace.tryAdvanceListRow, 1)).toEqual(['C'])
  await write('new')
  // C is now the last row, so the step stays there. Had the place been lost, the step would open
  // A, as it does below after `clearSelection`.
  expect(await walk(workspace.tryAdvanceListRow, 1)).toEqual(['C'])
  store.clearSelection()
  expect(await walk(workspace.tryAdvanceListRow, 1)).toEqual(['A'])
})

test('the next step in the list also works when the written message has become a draft', async () => {
  const { workspace, store, gmail, receive, settle, compose, write, untilQueueRests } = await openComposing()
  for (const subject of ['One', 'Two']) gmail.deliver({ subject })
  await receive('Three')
  const [, second, third] = store.emails
  await workspace.selectEmail(second as EmailRow)
  await compose('new')
  write('Draft')
  await workspace.triggerSave()
  // The server gives it another id.
  await untilQueueRests()
  await settle()
  // The draft itself is now the selected message, under its new id. The step after closing must
  // still count from `second`, which was open before writing, and so reach `third`.
  expect(store.selectedEmailId).toBe(workspace.state.composerEmailId)
  workspace.onComposerClose()
  workspace.tryAdvanceListRow(1)
  expect(store.selectedEmailId).toBe(third?.id)
})

test('the ends of a long list open also when their rows are not loaded, unless the user has gone elsewhere', async () => {
  const { workspace, store, gmail, settle, sync } = await openWorkspace()
  for (let age = 0; age < 160; age++) gmail.deliver({ subject: `${age}`, date: Date.now() - age * 60_000 })
  await sync(gmail, 'INBOX')
  while (store.listHasMore) await store.loadMoreEmails('scroll')
  await store.jumpToWindowTop()
  // Loading everything and going back to the top leaves rows 0 to 99 of 160. A jump to the end
  // then has to load first: 0 + 100 < 160, so it asks for the rows from index 160 - 100 = 60.
  expect([store.emails.length, store.windowTotal]).toEqual([100, 160])

  for (const [direction, subject] of [
    [1, '159'],
    [-1, '0'],
  ] as const) {
    await workspace.jumpToListEnd(direction)
    await settle()
    expect(store.selection?.subject).toBe(subject)
  }
  // The jump is not awaited: it has noted '0' as the open message and is still loading when the
  // step opens '1'. When the rows arrive, the selection differs from the noted one, so '159' is
  // not opened.
  const jump = workspace.jumpToListEnd(1)
  workspace.tryAdvanceListRow(1)
  await jump
  await settle()
  expect(store.selection?.subject).toBe('1')
})

test('the key that opens a conversation applies to the line to which the arrows have led', async () => {
  const { workspace, store, walk } = await openInbox()
  await walk(workspace.tryAdvanceListRow, 1)
  const chosen = store.emails.find(({ subject }) => subject === 'B2') ?? null
  // The list names B2 once and then nothing. The first run must therefore toggle the conversation
  // of B2, although A is open, and the second falls back to the open message.
  const findChosenEmail = vi.fn<MailListApi['findChosenEmail']>(() => null).mockReturnValueOnce(chosen)
  const toggleThreadByKey = vi.fn()
  const list: Partial<MailListApi> = { findChosenEmail, toggleThreadByKey }
  workspace.list = list as MailListApi
  const toggle = describeMailCommands(workspace).find(({ id }) => id === CommandId.ThreadToggleOpen)
  void toggle?.run()
  void toggle?.run()
  expect(toggleThreadByKey.mock.calls).toEqual([[chosen?.threadId], [store.selection?.threadId]])
})

test('without conversations each message is a step', async () => {
  applyConfirmed({ conversationViewEnabled: false })
  // Runs also when an expectation fails, so that the later tests get their conversations back.
  onTestFinished(() => applyConfirmed({ conversationViewEnabled: true }))
  const { workspace, walk } = await openInbox()
  expect(await walk(workspace.advanceMessage, 1, 1, 1, 1)).toEqual(['A', 'B2', 'C', 'B1'])
})

test('the neighbour of a message is the next remaining one, or else the nearest one before', async () => {
  const { workspace, walk, idsOf } = await openInbox()
  expect(workspace.listRowNeighbors(idsOf())).toEqual([])
  await walk(workspace.advanceMessage, 1, 1)
  // B2 is open, between A and C. Skipping nothing gives C, skipping C gives A, and skipping both
  // leaves no neighbour.
  const skipped = [idsOf(), idsOf('C'), idsOf('A', 'C')]
  expect(skipped.map(ids => workspace.listRowNeighbors(ids)[0]?.subject)).toEqual(['C', 'A', undefined])
  expect([idsOf(), idsOf('B1')].map(ids => workspace.threadMemberNeighbors(ids)[0]?.subject)).toEqual([
    'B1',
    undefined,
  ])
})
