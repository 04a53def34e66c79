// Provides the agent's home page with suggested to-dos, earlier conversations and their files, and skills.

import { EventEmitter } from 'node:events'
import { type Clock, systemClock } from '#main/foundation/clock.ts'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { joinOperations } from '#shared/join-operations.ts'
import { skillOperations } from '../../ai/brain/skills/own-skills.ts'
import { agentMailOperations } from '../agent-mail.ts'
import { calendarActionOperations } from '../calendar-actions.ts'
import { projectFileOperations } from '../files/project-files.ts'
import { coldStartOperations } from '../todos/cold-start.ts'
import { sortSettingsOperations } from '../todos/sort-settings.ts'
import { subgroupDigestOperations } from '../todos/subgroup-digest.ts'
import { NativeAgentTodosCache } from '../todos/todo-cache.ts'
import { todoOperations } from '../todos/todo-operations.ts'
import { TodosToReopen } from '../todos/todos-to-reopen.ts'
import type { HomeCollaborators, HomeContext, HomeEvents, HomeUser } from './home-context.ts'
import { createHomeRequests } from './home-requests.ts'
import { identityOperations } from './identity.ts'
import { invitationOperations } from './invitation-event.ts'
import { projectHistoryOperations } from './project-history.ts'
import { projectSharingOperations } from './project-sharing.ts'
import { recentOperations } from './recents.ts'

/**
 * The service's full public shape is inferred from the factory below, so an operation added to the
 * joined list appears in this type without an edit here.
 */
export type NativeAgentHomeService = ReturnType<typeof createNativeAgentHomeService>

type Options = BackendAccess & HomeCollaborators & Readonly<{ userDataPath: string; clock?: Clock }>

/** A new file of operations needs a line here. */
const createOperations = joinOperations({
  agentMailOperations,
  calendarActionOperations,
  coldStartOperations,
  identityOperations,
  invitationOperations,
  projectFileOperations,
  projectHistoryOperations,
  projectSharingOperations,
  recentOperations,
  skillOperations,
  sortSettingsOperations,
  subgroupDigestOperations,
  todoOperations,
})

/** Creates the only instance of the process. It serves the signed-in user. */
export const createNativeAgentHomeService = ({
  auth,
  environment,
  userDataPath,
  clock = systemClock,
  ...collaborators
}: Options) => {
  // Both stores get only the data path here. They are bound to a person in startForUser, so
  // nothing of a user is opened before the sign-in.
  const todosCache = new NativeAgentTodosCache(userDataPath)
  const todosToReopen = new TodosToReopen(userDataPath)
  const events = new EventEmitter<HomeEvents>()
  // Holds the signed-in user together with the function that aborts that user's signal. It is
  // undefined before the first startForUser and again after stop.
  let current: Readonly<{ user: HomeUser; end: () => void }> | undefined

  // The operations are created once and share this object, so everything that changes with the
  // sign-in has to be reached through a function or a long-lived store.
  const context: HomeContext = {
    ...collaborators,
    clock,
    requests: createHomeRequests({ auth, environment }),
    events,
    // Reads the variable at each call. A copied value would stay undefined, because nobody is
    // signed in while the context is built.
    user: () => current?.user,
    requireUser() {
      if (!current) throw new Error('not_authenticated')
      return current.user
    },
    todosCache,
    todosToReopen,
    inCacheTurn: oneAtATime(),
  }
  const operations = createOperations(context)

  const stop = (): void => {
    // Aborting comes first, so work that watches the user's signal learns of the end before its
    // stores are closed. The event goes out last, when user() already returns undefined for its
    // listeners.
    current?.end()
    current = undefined
    todosCache.close()
    todosToReopen.close()
    events.emit('userChanged', undefined)
  }

  const startForUser = (userId: string): void => {
    // A repeated call for the same user changes nothing: the signal stays unaborted, and listeners
    // get no second userChanged.
    if (current?.user.id === userId) return
    // Going straight from one user to another needs no stop in between, since the earlier user's
    // signal is aborted here.
    current?.end()
    const ending = new AbortController()
    const user = { id: userId, over: ending.signal }
    current = { user, end: () => ending.abort() }
    // Both stores are pointed at the new user before the event is emitted, because listeners run
    // synchronously inside emit.
    todosCache.openForUser(userId)
    todosToReopen.openForUser(userId)
    events.emit('userChanged', user)
  }

  // The two lifecycle functions are spread in last, so they would win over an operation of the
  // same name.
  return { ...operations, startForUser, stop }
}
