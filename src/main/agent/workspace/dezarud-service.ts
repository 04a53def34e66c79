// Manages the user's Dezarud teams, whose agents can run conversations.

import type { BackendAccess } from '#main/session/backend-request.ts'
import { joinOperations } from '#shared/join-operations.ts'
import { chatOperations } from './chat.ts'
import { chatAgentOperations } from './chat-agents.ts'
import { destinationOperations } from './destinations.ts'
import { directoryOperations } from './directory.ts'
import { DezarudAgentsCache } from './directory-cache.ts'
import { meetingGroupOperations } from './meeting-groups.ts'
import { createDezarudRequests } from './requests.ts'
import { snapshotOperations } from './snapshots.ts'

export type DezarudService = ReturnType<typeof createDezarudService>

type Options = BackendAccess & Readonly<{ userDataPath: string }>

/** A new file of operations needs a line here. */
const createOperations = joinOperations({
  chatAgentOperations,
  chatOperations,
  destinationOperations,
  directoryOperations,
  meetingGroupOperations,
  snapshotOperations,
})

/** Creates the only instance of the process. It serves the signed-in user. */
export const createDezarudService = ({ auth, environment, userDataPath }: Options) => {
  const cache = new DezarudAgentsCache(userDataPath)
  const chatChannels = new Map<string, string>()
  const requests = createDezarudRequests({ auth, environment }, cache)
  return {
    ...createOperations({ requests, cache, chatChannels }),
    startForUser(userId: string): void {
      chatChannels.clear()
      cache.openForUser(userId)
    },
    stop(): void {
      chatChannels.clear()
      cache.close()
    },
  }
}
