import { suggestedTodos } from '#local-backend/agent/todos/todos.ts'
import type { HomeCollaborators } from '#main/agent/home/home-context.ts'
import { createNativeAgentHomeService } from '#main/agent/home/home-service.ts'
import { type Clock, systemClock } from '#main/foundation/clock.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import { afterUse } from './after-use.ts'
import { openMailApi } from './open-mail-api.ts'
import { temporaryFolder } from './temporary-folder.ts'
import { waitFor } from './wait-for.ts'

type Start = Partial<Pick<HomeCollaborators, 'agentRecentsStore'>> &
  Readonly<{ userId?: string; clock?: Clock }>

/**
 * Opens the service behind the agent's home, with real files and a backend. `start` does what a start of the
 * application does.
 */
export const openAgentHome = async () => {
  const { backend, auth, environment } = await openMailApi({ messagesPerMailbox: 1 })
  const userDataPath = temporaryFolder()
  return {
    backend,
    userDataPath,
    todos: backend.store.of(suggestedTodos),
    start({ userId = 'ada', clock = systemClock, agentRecentsStore = () => undefined }: Start = {}) {
      const heard: (readonly [name: string, payload: unknown])[] = []
      const sendToAllWindows: SendToAllWindows = (_, name, payload) => void heard.push([name, payload])
      const home = createNativeAgentHomeService({
        auth,
        environment,
        userDataPath,
        clock,
        sendToAllWindows,
        agentRecentsStore,
      })
      afterUse(home.stop)
      home.startForUser(userId)
      return { ...home, heard }
    },
  }
}

/** Does the same and starts the service, for tests of the suggested to-dos. */
export const openTodoFeed = async (options?: Readonly<{ clock?: Clock }>) => {
  const opened = await openAgentHome()
  const { todos } = opened
  const [todo] = todos.list()
  if (!todo) throw new Error('The sample has no to-do')
  return {
    ...opened,
    home: opened.start(options),
    /** The to-do as the server suggests it. */
    todo,
    untilWaiting: () => waitFor('the server to hold a wait', () => todos.waits === 1),
    untilAlone: () => waitFor('the server to hold nothing', () => todos.waits === 0),
  }
}
