// Loads and changes a list that the server keeps for the signed-in user, such as that of the signatures. Each change is
// answered with the whole list.

import type { UserScope } from '#renderer/core/user-scope.ts'
import { messageOf } from '#shared/outside-values.ts'

export type ServerListState = {
  loaded: boolean
  loading: boolean
  /** The error of the last load or change, if that has failed. */
  error: string | null
}

type ServerList<Answer> = Readonly<{
  user: UserScope
  /** The state that screens read. The fields of each answer are written into it. */
  state: ServerListState
  read: () => Promise<Answer>
  /** The entries. Each change makes a new array. */
  entries: () => readonly unknown[]
}>

export const followServerList = <Answer extends object>({
  user,
  state,
  read,
  entries,
}: ServerList<Answer>) => {
  const activity = user.state(() => ({ sharedLoad: Promise.resolve(), lastChange: Promise.resolve() }))

  const takeAnswer = async (request: Promise<Answer>, isWanted = () => true): Promise<void> => {
    const isSameUser = user.fence()
    try {
      const answer = await request
      if (isSameUser() && isWanted()) Object.assign(state, answer, { loaded: true, error: null })
    } catch (error) {
      // Somebody who has signed out meanwhile is not told of the failure.
      if (!isSameUser()) return
      if (isWanted()) state.error = messageOf(error)
      throw error
    }
  }

  const load = async (): Promise<void> => {
    const isSameUser = user.fence()
    const known = entries()
    state.loading = true
    try {
      // A change meanwhile has made a newer list.
      await takeAnswer(read(), () => entries() === known)
    } finally {
      if (isSameUser()) state.loading = false
    }
  }

  const refresh = (): Promise<void> => {
    if (!state.loading) activity.sharedLoad = load()
    return activity.sharedLoad
  }

  return {
    refresh,
    async ensureLoaded(): Promise<void> {
      if (!state.loaded) await refresh()
    },
    /** Sends the changes one after the other, because an older list must not arrive last. */
    change(request: () => Promise<Answer>): Promise<void> {
      const isSameUser = user.fence()
      const running = activity.lastChange.then(() => (isSameUser() ? takeAnswer(request()) : undefined))
      activity.lastChange = running.catch(() => undefined)
      return running
    },
  }
}
