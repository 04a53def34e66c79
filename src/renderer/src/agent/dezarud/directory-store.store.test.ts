/*
 * Runs the directory store and the member search against a main process that the tests control,
 * with a user signed in. Counting calls, holding back answers and restarting the window tell apart
 * what came from memory, from the device and from the server. One rule recurs: an answer counts
 * only for the user who was there when the request began. Stored lists must also show before the
 * server answers and outlast its failure.
 */
import { expect, test } from 'vitest'
import { callMain } from '#renderer/core/bridge.ts'
import type { DezarudMember } from '#shared/types/dezarud.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { useDezarudDirectoryStore } from './directory-store.ts'
import { type MemberFetch, useDezarudMemberStore } from './member-search.ts'

const WORKSPACES = ['srv_ellison', 'srv_boathouse']
const AWAY = { success: false, error: { message: 'away' } }

/**
 * Null tells the search that the workspace could not be reached, whereas an empty list means that
 * nobody matched.
 */
const askServer: MemberFetch = async (serverId, query, limit) => {
  const answer = await callMain(main => main.nativeAgent?.dezarudMemberSearch({ serverId, query, limit }))
  return answer.success ? answer.data : null
}
const namesOf = (people: readonly DezarudMember[]) => people.map(({ displayName }) => displayName)

const openDirectory = async () => {
  const world = await openConversations()
  world.window.signIn('ada')
  return {
    ...world,
    refreshCount: () => world.main.callsOf('dezarudAgents').length,
    stored: (userId: string) => localStorage.getItem(`vedovud.dezarudPeople:${userId}`),
    search: (query: string) => useDezarudMemberStore().refreshDezarudMembers(WORKSPACES, query, 8, askServer),
    known: (query: string) => namesOf(useDezarudMemberStore().cachedDezarudMembers(WORKSPACES, query)),
  }
}

test('the server is asked at most once a minute, and the stored directory shows without a network', async () => {
  const { main, window, refreshCount } = await openDirectory()
  const first = useDezarudDirectoryStore()
  // The forced call joins the request that is already running, so both make one call. The third
  // refresh comes within the minute while lists are shown, so it asks nothing.
  const [loading, ...others] = [first.refreshDezarudDirectory(), first.refreshDezarudDirectory(true)]
  expect(first.dezarudAgentsLoading).toBe(true)
  await Promise.all([loading, ...others])
  await first.refreshDezarudDirectory()
  expect(refreshCount()).toBe(1)
  await first.refreshDezarudDirectory(true)
  expect(refreshCount()).toBe(2)
  const lists = {
    dezarudAgents: first.dezarudAgents,
    dezarudChannels: first.dezarudChannels,
    dezarudServerIds: WORKSPACES,
  }
  expect([lists.dezarudAgents.length, lists.dezarudChannels.length]).toEqual([3, 5])

  // The stores start empty after this and the server fails, so the lists below can come only from
  // the device.
  window.restartWindow()
  main.intercept('dezarudAgents', () => AWAY)
  const next = useDezarudDirectoryStore()
  await next.loadCachedDezarudDirectory()
  expect(next).toMatchObject({ ...lists, dezarudAgentsLoading: false })
  const refresh = next.refreshDezarudDirectory()
  // Checked before the await, because a running request must not yet count as a failure.
  expect(next.dezarudDirectoryFailed).toBe(false)
  await refresh
  expect(next).toMatchObject({ ...lists, dezarudDirectoryResolved: false, dezarudDirectoryFailed: true })
})

test('another user gets their own directory, even if only its owner reveals the change', async () => {
  const { main, window, teamChat, search, known } = await openDirectory()
  const directory = useDezarudDirectoryStore()
  await directory.refreshDezarudDirectory()
  await search('elif')

  // Changes the owner without a sign-out in the window. The store can notice this only by the
  // ownerId in the device's answer, and it then clears the found people along with the lists.
  teamChat.startForUser('ben')
  await directory.loadCachedDezarudDirectory()
  const empty = { dezarudAgents: [], dezarudChannels: [], dezarudDirectoryResolved: false }
  expect(directory).toMatchObject(empty)
  expect(known('elif')).toEqual([])

  const late = main.holdNext('dezarudAgents')
  const refresh = directory.refreshDezarudDirectory()
  await late.answered
  // The held answer arrives after the sign-out. It must be dropped, and it must neither leave the
  // loading flag on nor block the next refresh.
  window.signOut()
  late.release()
  await refresh
  expect(directory).toMatchObject({ ...empty, dezarudAgentsLoading: false })
  await directory.refreshDezarudDirectory()
  expect(directory.dezarudAgents).toHaveLength(3)
})

test('people are found at once the next time, the latest first, and each once for all workspaces', async () => {
  const { main, window, search, known } = await openDirectory()
  const members = useDezarudMemberStore()
  await members.hydrateDezarudMemberSearchCache()
  // Trimmed, both queries are the same and share one search. It makes one call for each of the two
  // workspaces, not four.
  const [{ people: found }, same] = await Promise.all([search(' a '), search('a')])
  expect(same).toEqual({ people: found, hasFailed: false })
  expect(main.callsOf('dezarudMemberSearch')).toHaveLength(2)
  expect(known(' ')).toEqual([])
  // The server also searches addresses.
  const byName = found.filter(({ displayName }) => /a/i.test(displayName))
  expect(known('A')).toEqual(namesOf(byName))

  const last = byName.filter(({ serverId }) => serverId === WORKSPACES[0]).at(-1)
  if (!last) throw new Error('The sample has no people')
  // The same person under a new name, with an accent that the query "ada ren" must see past.
  const renamed = { ...last, displayName: 'Áda Renamed' }
  // Both workspaces answer with this one record, yet it must be listed once, ahead of the earlier
  // finds and in place of the old name.
  await members.refreshDezarudMembers(WORKSPACES, 'renamed', 8, async () => [renamed])

  window.restartWindow()
  const next = useDezarudMemberStore()
  await next.hydrateDezarudMemberSearchCache()
  expect(known('a')).toEqual(['Áda Renamed', ...namesOf(byName.filter(person => person !== last))])
  expect(next.cachedDezarudMembers(WORKSPACES, 'a', 1)).toEqual([renamed])
  expect(known('ada ren')).toEqual(['Áda Renamed'])
})

test('a call that shares a running search gets its failure too', async () => {
  const { main, search } = await openDirectory()
  main.intercept('dezarudMemberSearch', () => AWAY)
  const failed = { people: [], hasFailed: true }
  expect(await Promise.all([search('elif'), search('elif')])).toEqual([failed, failed])
  expect(main.callsOf('dezarudMemberSearch')).toHaveLength(WORKSPACES.length)
})

test('if a workspace cannot be reached, its stored people are still found', async () => {
  const { search } = await openDirectory()
  const members = useDezarudMemberStore()
  await members.hydrateDezarudMemberSearchCache()
  await search('a')
  const [away = '', serverId = ''] = WORKSPACES
  const known = members.cachedDezarudMembers([away], 'a')
  expect(known).not.toEqual([])
  const ava = { actorId: 'ava', serverId, displayName: 'Ava' }
  // Only the first workspace fails. Its stored people follow the fresh ones in the answer, and
  // hasFailed still says that the answer is incomplete.
  const fetchMembers: MemberFetch = async asked => (asked === away ? null : [ava])
  const answer = await members.refreshDezarudMembers(WORKSPACES, 'a', 8, fetchMembers)
  expect(answer).toEqual({ people: [ava, ...known], hasFailed: true })
})

test('the result of an abandoned search is neither shown nor stored for the next user', async () => {
  const { main, window, search, known, stored } = await openDirectory()
  const members = useDezarudMemberStore()
  await members.hydrateDezarudMemberSearchCache()
  await search('daniel')
  const before = stored('ada')
  expect(before).toContain('Daniel')

  const late = main.holdNext('dezarudMemberSearch')
  const found = search('elif')
  // Waits until the answer exists, so that the change of user falls between the answer and its
  // arrival.
  await late.answered
  window.signOut()
  await members.hydrateDezarudMemberSearchCache()
  window.signIn('ben')
  await members.hydrateDezarudMemberSearchCache()
  late.release()
  // An abandoned search ends empty but does not count as failed.
  expect(await found).toEqual({ people: [], hasFailed: false })
  expect([known('elif'), known('daniel'), stored('ben'), stored('ada')]).toEqual([[], [], null, before])

  await search('grace')
  expect(stored('ben')).toContain('Grace')
  expect(stored('ben')).not.toContain('Daniel')
})

// Damage costs only the unusable records: Ann is still found after a null and a record without a
// name.
test.each([
  ['no JSON', '{', []],
  ['no list', '{"people":{}}', []],
  [
    'records without a name',
    JSON.stringify({
      people: [
        null,
        { actorId: 'x', serverId: 'srv_ellison' },
        { actorId: 'y', serverId: 'srv_ellison', displayName: 'Ann' },
      ],
    }),
    ['Ann'],
  ],
])('what the device keeps may be damaged: %s', async (_, text, names) => {
  const { known } = await openDirectory()
  localStorage.setItem('vedovud.dezarudPeople:ada', text)
  await useDezarudMemberStore().hydrateDezarudMemberSearchCache()
  expect(known('n')).toEqual(names)
})
