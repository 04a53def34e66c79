/*
 * Runs the shell store against a simulated backend and main process, and checks the list of past
 * conversations: unread marks, renames, deletions, paging, lost network and sign-out. Most tests
 * begin with `openHistory`, which fills the server and waits for `initRecents`, so the stored list
 * and the store agree before anything changes. Timing is controlled by promises: a held scene
 * keeps the agent working, and a held call to the main process lets other steps run before its
 * answer arrives. Restarting the window gives a new store that reads what the device has kept.
 */
import { expect, test } from 'vitest'
import { nextTick, watch } from 'vue'
import type { Scene } from '#local-backend/agent/scene.ts'
import { json } from '#local-backend/answers.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'

const LIST = 'GET /api/project/my'
const REFUSED = { answer: json({ status: -13, message: 'Only the owner can do this.' }) }

/** Opens the list with these conversations on the server. The last one is the newest. */
const openHistory = async (...names: readonly string[]) => {
  const opened = await openConversations()
  const { projects } = opened.agent
  const ids = names.map((name, index) => {
    const { id } = projects.create({ type: 'vedovud_agent', name, sessionState: {} })
    // The times are one second apart and all in the past. With three names, they lie 3, 2 and 1
    // seconds back, so the list shows the names in reverse order.
    const created_at = new Date(Date.now() - (names.length - index) * 1000).toISOString()
    projects.addMessage(id, { id: `m-${id}`, role: 'user', content: name, created_at })
    return id
  })
  const shell = useNativeAgentShellStore()
  await shell.initRecents()
  return { ...opened, shell, ids }
}

const namesOf = ({ recents }: ReturnType<typeof useNativeAgentShellStore>) => recents.map(({ name }) => name)

test('a turn that ends on screen counts as read, while others stay unread until the user opens them, even after a restart', async () => {
  const { agent, open, shell, window } = await openHistory()
  // Both turns must still be running when the surfaces are set below, because the end of a turn
  // decides whether it counts as read.
  const held = Promise.withResolvers<void>()
  const scene: Scene = {
    name: 'held',
    async play(turn) {
      await held.promise
      await turn.say('Done.')
    },
  }
  agent.scenes.push(scene)
  const [watched, left] = [open(), open()]
  watched.startNew('held')
  left.startNew('held')
  const [watchedId, leftId] = await waitFor('both turns', () => {
    // A new chat has no id at first. The empty string keeps `every` false, so the wait goes on
    // until both ids exist and both turns run.
    const ids = [watched, left].map(({ projectId }) => projectId.value ?? '')
    return ids.every(id => id && shell.isGenerating(id)) && ids
  })
  shell.setOnScreenProject('chat', watchedId ?? '')
  // Two surfaces show the same conversation, and one then closes. The entry of the other must keep
  // it on screen.
  shell.setOnScreenProject('dock', watchedId ?? '')
  shell.setOnScreenProject('dock', null)
  held.resolve()

  const unreadIds = () => shell.recents.filter(({ unread }) => unread).map(({ id }) => id)
  await waitFor('the mark', () => shell.agentUnreadTotal === 1 && unreadIds().length === 1)
  await waitFor('the agent to rest', () => shell.generatingProjectIds.size === 0)
  expect([unreadIds(), shell.isOnScreen(watchedId ?? '')]).toEqual([[leftId], true])

  window.restartWindow()
  const later = useNativeAgentShellStore()
  // The total starts at 0 in a new store and is known only after the first read.
  expect(later.hasAgentActivity).toBe(false)
  await later.readCachedRecents()
  expect(later.hasAgentActivity).toBe(true)
  later.setOnScreenProject('chat', leftId ?? '')
  await waitFor('the mark to go', () => !later.hasAgentActivity)
  // Conversations on screen are left out of the count. Taking this one off the screen and reading
  // again shows that the device has stored it as viewed.
  later.setOnScreenProject('chat', null)
  await later.readCachedRecents()
  expect(later.hasAgentActivity).toBe(false)
})

test('without a network, the stored conversations show', async () => {
  const { backend, window } = await openHistory('Offer for lot 3')
  backend.faults.plan(LIST, { answer: json({}, 503) }, 100)
  window.restartWindow()
  const shell = useNativeAgentShellStore()
  // Not awaited yet, because `initRecents` sets the loading flag before its first pause, and the
  // next line checks that state.
  const started = shell.initRecents()
  expect(shell.recentsListState).toBe('loading')
  await started
  expect([namesOf(shell), shell.recentsRefreshing, shell.recentsLoading]).toEqual([
    ['Offer for lot 3'],
    false,
    false,
  ])
})

test('a new name and a deletion show at once, and are reverted if the server refuses them', async () => {
  const { backend, main, shell, ids, window } = await openHistory('Oldest', 'Middle', 'Newest')
  const [oldest = '', middle = ''] = ids
  shell.openProject(middle)
  backend.faults.plan('POST /api/project/update', REFUSED)
  const renamed = shell.renameRecent(middle, ' Between ')
  expect([namesOf(shell)[1], shell.chatTitle]).toEqual(['Between', 'Between'])
  // The elements are evaluated from left to right, so the name and title are read after the
  // refusal has arrived.
  expect([await renamed, namesOf(shell)[1], shell.chatTitle]).toEqual([false, 'Middle', 'Middle'])
  expect(useAppToast().toasts.value).toEqual([])
  // Without the spaces this is the current name, so no second call reaches the main process.
  expect(await shell.renameRecent(middle, ' Middle ')).toBe(false)
  expect(main.callsOf('recentsRename')).toHaveLength(1)

  // The user chooses a second name before the server has refused the first.
  backend.faults.plan('POST /api/project/update', REFUSED, 2)
  await Promise.all([shell.renameRecent(middle, 'First'), shell.renameRecent(middle, 'Second')])
  // Both refusals must lead back to the name the server has, not to "First", which was showing
  // when the second rename began.
  expect([namesOf(shell)[1], shell.chatTitle]).toEqual(['Middle', 'Middle'])

  // A list from before the server had the new name does not restore the old one.
  const read = main.holdNext('recentsListCache')
  const reading = shell.readCachedRecents()
  await read.answered
  // The held answer already contains "Middle". The pending name has to cover it, as
  // `showPendingChanges` keeps a pending name while the stored row has a different one.
  const saved = shell.renameRecent(middle, 'Between')
  read.release()
  await reading
  expect(namesOf(shell)[1]).toBe('Between')
  expect(await saved).toBe(true)

  backend.faults.plan('GET /api/project/delete', REFUSED)
  const refusal = main.holdNext('recentsDelete')
  const deletion = shell.deleteRecent(middle)
  await nextTick()
  expect([namesOf(shell), shell.view]).toEqual([['Newest', 'Oldest'], 'home'])
  await refusal.answered
  // The server has refused, but the store has not heard yet. A read at this moment must not bring
  // the row back.
  await shell.readCachedRecents()
  expect(namesOf(shell)).toEqual(['Newest', 'Oldest'])
  refusal.release()
  expect(await deletion).toEqual({ ok: false, reason: 'server', message: 'Only the owner can do this.' })
  // The refusal restores the row but does not reopen the chat that the deletion closed.
  expect([namesOf(shell), shell.view]).toEqual([['Newest', 'Between', 'Oldest'], 'home'])

  expect(await shell.deleteRecent(oldest)).toEqual({ ok: true })
  await shell.refreshRecents()
  expect([namesOf(shell), shell.lastDeletedRecentId]).toEqual([['Newest', 'Between'], oldest])
  // Five renames were requested, but only the one that the server accepted is reported.
  expect(
    window
      .usageEvents()
      .map(([name]) => name)
      .filter(name => /delete|renamed/.test(String(name))),
  ).toEqual([
    'agent_conversation_renamed',
    'agent_chat_delete_started',
    'agent_chat_delete_failed',
    'agent_chat_delete_started',
    'agent_chat_delete_succeeded',
  ])
})

test('the open conversation shows a later name from another device', async () => {
  const { agent, shell, ids } = await openHistory('Offer')
  const [id = ''] = ids
  shell.openProject(id)
  expect(await shell.renameRecent(id, 'Offer for lot 3')).toBe(true)
  expect(shell.chatTitle).toBe('Offer for lot 3')
  // Changes the name on the server only, so the title can follow only if the refreshed list
  // replaces the name the user chose here.
  agent.projects.change(id, { name: 'Offer for lot 4' })
  await shell.refreshRecents()
  expect(shell.chatTitle).toBe('Offer for lot 4')
})

test('conversations that another device deletes close here too', async () => {
  const { agent, shell, ids } = await openHistory('Offer', 'Lot 3', 'Lot 4')
  const [offer = '', lot = ''] = ids
  shell.openProject(offer)
  const closed: (string | null)[] = []
  // A watcher runs once per tick, so it sees both ids only because the store waits a tick after
  // each one.
  watch(
    () => shell.lastDeletedRecentId,
    id => closed.push(id),
  )
  for (const id of [offer, lot]) agent.projects.delete(id)
  await shell.refreshRecents()
  expect([namesOf(shell), shell.view, closed.toSorted()]).toEqual([
    ['Lot 4'],
    'home',
    [offer, lot].toSorted(),
  ])
})

test('an open conversation stays when the stored list is rebuilt without it', async () => {
  const { main, shell, ids } = await openHistory('Offer', 'Lot 3')
  const [offer = ''] = ids
  shell.openProject(offer)
  // The row is missing, but `deletedIds` is empty. Absence alone must not close a conversation.
  main.intercept('recentsListCache', () => {
    const items = shell.recents.filter(({ id }) => id !== offer)
    return { success: true, data: { items, total: 1, unreadTotal: 0, hasMore: false, deletedIds: [] } }
  })
  await shell.refreshRecents()
  expect([namesOf(shell), shell.view, shell.chatProjectId]).toEqual([['Lot 3'], 'chat', offer])
})

test('a conversation in which the agent is working cannot be deleted', async () => {
  const { agent, main, open, shell } = await openHistory()
  const held = Promise.withResolvers<void>()
  agent.scenes.push({ name: 'held', play: () => held.promise })
  const conversation = open()
  conversation.startNew('held')
  const id = await waitFor('the turn', () => [...shell.generatingProjectIds][0])
  expect(await shell.deleteRecent(id)).toEqual({ ok: false, reason: 'generating' })
  expect(main.callsOf('recentsDelete')).toEqual([])
  held.resolve()
  await conversation.untilIdle()
})

test('older conversations load page by page, up to 200', async () => {
  // 260 conversations are more than the limit, so paging has to end at 200 with 60 left over.
  const { main, shell } = await openHistory(...Array.from({ length: 260 }, (_, number) => `No. ${number}`))
  expect(shell.recents).toHaveLength(50)
  const lengths: number[] = []
  while (shell.recentsHasMore) {
    await shell.loadMoreRecents()
    lengths.push(shell.recents.length)
  }
  expect(lengths).toEqual([100, 150, 200])
  // `recentsHasMore` is false by now, so this returns before calling the main process and the
  // count stays at 3.
  await shell.loadMoreRecents()
  expect(main.callsOf('recentsSyncMore')).toHaveLength(3)
})

test('the next user starts without any conversations', async () => {
  const { main, shell, window, ids } = await openHistory('Secret')
  const sync = main.holdNext('recentsSyncHead')
  const deletion = main.holdNext('recentsDelete')
  void shell.refreshRecents()
  const deleted = shell.deleteRecent(ids[0] ?? '')
  // Both answers exist before the sign-out but are delivered after it, so the store must discard
  // results that belong to the previous user.
  await Promise.all([sync.answered, deletion.answered])
  window.signOut()
  sync.release()
  deletion.release()
  await deleted
  expect([
    shell.recents,
    shell.recentsHeadSynced,
    shell.recentsRefreshing,
    shell.lastDeletedRecentId,
  ]).toEqual([[], false, false, null])
})
