// The actions that one file of the store offers to the others.

import type { ProjectFileEntry } from '#shared/types/agent-home.ts'

export type SharedActions = Readonly<{
  /** Answers what the agent has delivered in the project; nothing when it cannot be asked. */
  refreshChatFiles(projectId: string | null): Promise<readonly ProjectFileEntry[]>
  closePane(): void
  /** Shows the home, without asking the chat: its conversation was deleted. */
  leaveDeletedChat(): void
  /** Whether the agent works in that conversation. */
  isGenerating(projectId: string): boolean
  /** Reads the past conversations anew from the device. */
  readCachedRecents(): Promise<void>
}>
