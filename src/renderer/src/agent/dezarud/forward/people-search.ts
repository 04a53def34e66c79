// Finds people in the team chat while the user types: first among those stored on the device, then on the server.

import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { DezarudMember } from '#shared/types/dezarud.ts'
import { useDezarudDirectoryStore } from '../directory-store.ts'
import { type MemberFetch, useDezarudMemberStore } from '../member-search.ts'

type PeopleSearchState = {
  people: readonly DezarudMember[]
  isSearching: boolean
  hasFailed: boolean
}

const MOST_PEOPLE = 8
/** Counts from the last keystroke. */
const RECIPIENT_SEARCH_DEBOUNCE_MS = 220

const fetchMembers: MemberFetch = async (serverId, query, limit) => {
  const answer = await callMain(main => main.nativeAgent?.dezarudMemberSearch({ serverId, query, limit }))
  return answer.success ? answer.data : null
}

/** Exists as long as the component that calls it. `whenCached` resolves when the stored lists have been read. */
export const usePeopleSearch = (whenCached: Promise<unknown>, listServerIds: () => readonly string[]) => {
  const directory = useDezarudDirectoryStore()
  const members = useDezarudMemberStore()
  const user = useUserScope()
  const state = user.state<PeopleSearchState>(() => ({ people: [], isSearching: false, hasFailed: false }))
  let lastWords = ''

  const begin = (words: string): (() => boolean) => {
    lastWords = words
    Object.assign(state, { people: [], isSearching: words !== '', hasFailed: false })
    return user.fenceLatest('search')
  }

  const askServer = async (words: string, isLatest: () => boolean): Promise<void> => {
    if (listServerIds().length === 0) await directory.refreshDezarudDirectory()
    if (!isLatest()) return
    const found = await members.refreshDezarudMembers(listServerIds(), words, MOST_PEOPLE, fetchMembers)
    if (!isLatest()) return
    Object.assign(state, found)
    // Without the list of workspaces, there is no one to ask.
    if (listServerIds().length === 0) state.hasFailed = directory.dezarudDirectoryFailed
  }

  const search = async (typed: string): Promise<void> => {
    const words = typed.trim()
    if (words === lastWords) return
    const isLatest = begin(words)
    if (!words) return
    await whenCached
    if (!isLatest()) return
    state.people = members.cachedDezarudMembers(listServerIds(), words, MOST_PEOPLE)
    await new Promise<void>(resolve => user.setTimeout(resolve, RECIPIENT_SEARCH_DEBOUNCE_MS))
    if (!isLatest()) return
    await askServer(words, isLatest)
    if (isLatest()) state.isSearching = false
  }
  const searchAgain = (): void => {
    const words = lastWords
    lastWords = ''
    void search(words)
  }
  whenServersAnswerAgain(() => state.hasFailed && searchAgain())

  return {
    state,
    search,
    searchAgain,

    /** Also ignores an answer that is still on its way. */
    stop: (): void => void begin(''),
  }
}
