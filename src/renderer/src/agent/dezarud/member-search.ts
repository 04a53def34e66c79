// Remembers the people that the user has found in the team chat, so that the next search shows names before the server
// answers. Stored on the device, separately for each user.

import { defineStore } from 'pinia'
import { callMainPlain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { firstOfEach } from '#shared/first-of-each.ts'
import { isRecord, listOf, messageOf, parseJson, recordOf, textOf } from '#shared/outside-values.ts'
import { containsTyped } from '#shared/text/plain-letters.ts'
import type { DezarudMember } from '#shared/types/dezarud.ts'

type People = readonly DezarudMember[]

/** Searches one workspace. Never rejects, but returns null after a failure. */
export type MemberFetch = (serverId: string, query: string, limit: number) => Promise<People | null>

/** `hasFailed`: at least one workspace could not be searched. */
type MemberSearch = Readonly<{ people: People; hasFailed: boolean }>

type MemberState = {
  /** The user who has found these people. Null until they have been read from the device. */
  ownerId: string | null
  /** Grouped by workspace, with the latest found first. */
  recent: People
  hydration: Promise<void> | null
}

const STORAGE_PREFIX = 'vedovud.dezarudPeople'
const MAX_RECENT_PEOPLE_PER_SERVER = 50
const MAX_PERSISTED_PEOPLE = 200
const NOBODY: MemberSearch = { people: [], hasFailed: false }

const log = getLogger('DezarudMembers')

export const useDezarudMemberStore = defineStore('dezarudMembers', () => {
  const user = useUserScope()
  const state = user.state<MemberState>(() => ({ ownerId: null, recent: [], hydration: null }))
  const searches = new Map<string, Promise<People | null>>()
  user.onSignOut(() => searches.clear())

  const recentOf = (serverId: string): People => state.recent.filter(person => person.serverId === serverId)

  const mergeRecent = (serverId: string, found: People): void => {
    const own = removeDuplicates([...found, ...recentOf(serverId)]).slice(0, MAX_RECENT_PEOPLE_PER_SERVER)
    state.recent = [...own, ...state.recent.filter(person => person.serverId !== serverId)]
  }

  const findRecent = (serverIds: readonly string[], wanted: string): People =>
    removeDuplicates(
      serverIds.flatMap(recentOf).filter(({ displayName }) => containsTyped(displayName, wanted)),
    )

  const hydrate = async (): Promise<void> => {
    const isSameUser = user.fence()
    const session = await callMainPlain(main => main.auth?.getSession())
    if (!isSameUser()) return
    state.ownerId = (session.success && session.data?.dorovId) || null
    if (state.ownerId === null) {
      state.hydration = null
      return
    }
    const byServer = Map.groupBy(readStoredPeople(state.ownerId), ({ serverId }) => serverId)
    for (const [serverId, people] of [...byServer].toReversed()) mergeRecent(serverId, people)
  }

  const searchServer = async (
    serverId: string,
    query: string,
    limit: number,
    fetchMembers: MemberFetch,
  ): Promise<People | null> => {
    const isSameUser = user.fence()
    const found = await fetchMembers(serverId, query, limit)
    if (!isSameUser() || !found?.length) return found
    mergeRecent(serverId, found)
    storePeople(state.ownerId, state.recent)
    return found
  }

  /** Identical searches share one request. */
  const shareSearch = (
    serverId: string,
    query: string,
    limit: number,
    fetchMembers: MemberFetch,
  ): Promise<People | null> => {
    const key = JSON.stringify([serverId, query, limit])
    const isSameUser = user.fence()
    const search =
      searches.get(key) ??
      searchServer(serverId, query, limit, fetchMembers).finally(() => isSameUser() && searches.delete(key))
    searches.set(key, search)
    return search
  }

  return {
    mergeRecent,
    /** Clears everything, as a sign-out does. */
    clearDezarudMembers: user.end,

    /** Reads the people that this user has found before. If no one is signed in, the next call tries again. */
    hydrateDezarudMemberSearchCache: (): Promise<void> => {
      state.hydration ??= hydrate()
      return state.hydration
    },

    /** Searches only the stored people, and returns at once. */
    cachedDezarudMembers(serverIds: readonly string[], query: string, limit = 8): People {
      const wanted = query.trim()
      return wanted ? findRecent(serverIds, wanted).slice(0, limit) : []
    },

    /**
     * Searches the server. For a workspace that cannot be reached, it returns the stored people instead. Returns no one if
     * another user has signed in.
     */
    async refreshDezarudMembers(
      serverIds: readonly string[],
      query: string,
      limit: number,
      fetchMembers: MemberFetch,
    ): Promise<MemberSearch> {
      const words = query.trim()
      if (!words) return NOBODY
      const isSameUser = user.fence()
      const answers = await Promise.all(
        serverIds.map(serverId => shareSearch(serverId, words, limit, fetchMembers)),
      )
      if (!isSameUser()) return NOBODY
      const unasked = serverIds.filter((_, place) => answers[place] === null)
      const found = [...answers.flatMap(people => people ?? []), ...findRecent(unasked, words)]
      return { people: removeDuplicates(found).slice(0, limit), hasFailed: unasked.length > 0 }
    },
  }
})

/** Keeps each person once, because a person can belong to several workspaces. */
const removeDuplicates = (people: People): People => firstOfEach(people, person => person.actorId)

const readStoredPeople = (ownerId: string): People => {
  const { people } = recordOf(parseJson(localStorage.getItem(`${STORAGE_PREFIX}:${ownerId}`) ?? ''))
  return listOf(people as readonly unknown[])
    .flatMap(parsePerson)
    .slice(0, MAX_PERSISTED_PEOPLE)
}

const storePeople = (ownerId: string | null, people: People): void => {
  if (ownerId === null) return
  try {
    const stored = JSON.stringify({ people: people.slice(0, MAX_PERSISTED_PEOPLE) })
    localStorage.setItem(`${STORAGE_PREFIX}:${ownerId}`, stored)
  } catch (error) {
    log.warn(`[DezarudMembers] people not stored reason:${messageOf(error)}`)
  }
}

const parsePerson = (value: unknown): People => {
  if (!isRecord(value)) return []
  const [actorId, serverId, displayName] = [value.actorId, value.serverId, value.displayName].map(textOf)
  const avatar = textOf(value.avatar)
  return actorId && serverId && displayName
    ? [{ actorId, serverId, displayName, ...(avatar && { avatar }) }]
    : []
}
