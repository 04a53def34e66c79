// The files that the agent has delivered in the open conversation.

import { computed } from 'vue'
import { listenToMain } from '#renderer/core/bridge.ts'
import type { ProjectFileEntry } from '#shared/types/agent-home.ts'
import { readRoster } from '../files/roster.ts'
import type { ShellContext } from './context.ts'

/**
 * `startedAt` is the time just before the request, and `files` is null if the roster could not be
 * read.
 */
type RosterRead = Readonly<{ startedAt: number; files: readonly ProjectFileEntry[] | null }>

export const chatFiles = ({ user, state, internal, generations }: ShellContext) => {
  // Reads in progress by project, so that simultaneous callers share one request.
  const runningReads = new Map<string, Promise<RosterRead>>()
  user.onSignOut(() => runningReads.clear())

  const startRead = (projectId: string): Promise<RosterRead> => {
    const startedAt = Date.now()
    const read = readRoster(projectId).then(files => {
      // After a sign-out, a newer read of the same project may be in the map, and that one has to
      // stay.
      if (runningReads.get(projectId) === read) runningReads.delete(projectId)
      return { startedAt, files }
    })
    runningReads.set(projectId, read)
    return read
  }

  /** Returns the files of the project, or an empty list when the request fails. */
  const refreshChatFiles = async (projectId: string | null): Promise<readonly ProjectFileEntry[]> => {
    // A call without a project also takes a number, so an answer that is still on its way cannot
    // fill the list of the next chat.
    const refresh = ++generations.chatFilesSeq
    if (!projectId) {
      state.chatFiles = []
      internal.chatFilesFetchedAt = 0
      return []
    }
    const { startedAt, files } = await (runningReads.get(projectId) ?? startRead(projectId))
    if (files && refresh === generations.chatFilesSeq) {
      state.chatFiles = files
      // The start of the read counts, not its end, so the list never seems newer than it is.
      internal.chatFilesFetchedAt = startedAt
    }
    // An overtaken caller still gets its files. Only the shared state ignores them.
    return files ?? []
  }

  const readAfterTurn = async (projectId: string): Promise<void> => {
    // A request that started earlier may lack the latest file.
    await runningReads.get(projectId)
    // The user may have opened another conversation during the wait.
    if (projectId === state.chatProjectId) await refreshChatFiles(projectId)
  }
  listenToMain(main =>
    main.nativeAgent?.onConversationEnded(({ projectId }) => void readAfterTurn(projectId)),
  )

  return { chatHasFiles: computed(() => state.chatFiles.length > 0), refreshChatFiles }
}
