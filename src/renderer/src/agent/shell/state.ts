// The state of the agent's shell, with its initial values. Each field is a shallow ref, so a list, map or set must be
// replaced, never changed in place.

import type { AgentAttachment } from '#renderer/core/ports/agent-attach-port.ts'
import type { AgentRecent, ProjectFileEntry } from '#shared/types/agent-home.ts'
import type { AgentTodo, TodoRefreshState, TodoTaxonomy } from '#shared/types/agent-todo.ts'
import type { DezarudChatAgent, DezarudSelection } from '#shared/types/dezarud.ts'
import type { SeedParts } from '../chat/prompt/composer-state.ts'
import type { AgentPaneFile, EmailAttachmentRef, PrivateFileRef, SkillRef } from '../session/types.ts'

/**
 * Returns true if it keeps the user in the chat. In that case it calls `leave` after the user has agreed to lose unsaved
 * work.
 */
export type ChatLeaveGuard = (leave: () => void) => boolean

/** The first message of the next chat. */
type ChatSeed = {
  chatSeed: string
  chatSeedImages: readonly string[]
  chatSeedFiles: readonly PrivateFileRef[]
  /** The bubble shows this instead of the text. */
  chatSeedDisplay: string | null
  chatSeedSessionState: Readonly<Record<string, unknown>> | null
  chatSeedCreateSessionState: Readonly<Record<string, unknown>> | null
  chatSeedEmailAttachment: EmailAttachmentRef | null
  chatSeedSkill: SkillRef | null
  chatSeedDezarudDestination: DezarudSelection | null
  chatSeedParts: SeedParts | null
}

type Chat = ChatSeed & {
  view: 'home' | 'chat'
  /** Null for a chat that the server does not know yet. */
  chatProjectId: string | null
  /** The new name of the open conversation after the user has renamed it. */
  chatTitleOverride: string | null
  chatLeaveGuard: ChatLeaveGuard | null
  historyCollapsed: boolean
  /** The files that the agent has delivered in the open conversation. */
  chatFiles: readonly ProjectFileEntry[]
}

const createChat = (): Chat => ({
  view: 'home',
  chatSeed: '',
  chatSeedImages: [],
  chatSeedFiles: [],
  chatSeedDisplay: null,
  chatSeedSessionState: null,
  chatSeedCreateSessionState: null,
  chatSeedEmailAttachment: null,
  chatSeedSkill: null,
  chatSeedDezarudDestination: null,
  chatSeedParts: null,
  chatProjectId: null,
  chatTitleOverride: null,
  chatLeaveGuard: null,
  historyCollapsed: false,
  chatFiles: [],
})

type SidePane = {
  paneFile: AgentPaneFile | null
  /** All files of the project, while the user browses them. */
  paneFiles: readonly ProjectFileEntry[]
  paneSelectedName: string
  paneLoading: boolean
}

const createSidePane = (): SidePane => ({
  paneFile: null,
  paneFiles: [],
  paneSelectedName: '',
  paneLoading: false,
})

/**
 * Requests to other components. The first two open a dialog. The others wait for the home, which clears each one when it
 * handles it.
 */
type Requests = {
  renameTarget: Readonly<{ id: string; name: string }> | null
  shareTarget: Readonly<{ id: string; title: string }> | null
  pendingAttach: AgentAttachment | null
  /** A text for the prompt. */
  pendingHomeSeed: string | null
  /** The skill to show in the settings, as its source, a colon and its slug. Empty to show the settings without a skill. */
  pendingSkillsManager: string | null
}

const createRequests = (): Requests => ({
  renameTarget: null,
  shareTarget: null,
  pendingAttach: null,
  pendingHomeSeed: null,
  pendingSkillsManager: null,
})

type Todos = {
  todos: readonly AgentTodo[]
  /** "loading" before the first snapshot, "unavailable" if there is none, and otherwise the value from the main process. */
  todosSource: string
  todosSnapshotVersion: string
  todosTaxonomy: TodoTaxonomy | null
  todosRefreshState: TodoRefreshState
  /** To-dos whose mail was dealt with, while the server does not know yet that they are completed. */
  unsavedCompletedIds: ReadonlySet<string>
}

const createTodos = (): Todos => ({
  todos: [],
  todosSource: 'loading',
  todosSnapshotVersion: '',
  todosTaxonomy: null,
  todosRefreshState: 'loading',
  unsavedCompletedIds: new Set(),
})

type Recents = {
  /** The past conversations. The newest comes first. */
  recents: readonly AgentRecent[]
  recentsLoading: boolean
  recentsRefreshing: boolean
  /** The list contains the newest conversations of the server. */
  recentsHeadSynced: boolean
  recentsLoadingMore: boolean
  recentsHasMore: boolean
  /** Counts all unread conversations on the device, except those on screen. */
  agentUnreadTotal: number
  lastDeletedRecentId: string | null
  /** Conversations in which the agent is working. */
  generatingProjectIds: ReadonlySet<string>
  /** Maps each part of the window to the conversation that it shows. */
  onScreenProjects: ReadonlyMap<string, string>
}

const createRecents = (): Recents => ({
  recents: [],
  recentsLoading: false,
  recentsRefreshing: false,
  recentsHeadSynced: false,
  recentsLoadingMore: false,
  recentsHasMore: true,
  agentUnreadTotal: 0,
  lastDeletedRecentId: null,
  generatingProjectIds: new Set(),
  onScreenProjects: new Map(),
})

/** The state that components can read. */
export const createShellState = () => ({
  ...createChat(),
  ...createSidePane(),
  ...createRequests(),
  ...createTodos(),
  ...createRecents(),
  /**
   * The unfinished description of a new automation. It is kept here because the home closes when the user looks at another
   * automation.
   */
  automationRequest: '',
  /** The team's agent that will run the automation. */
  automationAgent: null as DezarudChatAgent | null,
})

/** State that only the store itself uses. */
export type InternalState = {
  /**
   * When the list of `chatFiles` was requested, in epoch milliseconds. 0 if it has to be loaded again. Its addresses expire
   * after a while.
   */
  chatFilesFetchedAt: number
  todosOpen: boolean
  /** The server has more conversations than the device. */
  recentsServerHasMore: boolean
  headSync: Promise<void> | null
  /** New names that the stored list does not contain yet, by conversation. */
  pendingRenames: ReadonlyMap<string, string>
  /** Deleted conversations that the stored list may still contain. */
  pendingDeletes: ReadonlySet<string>
}

export const createInternalState = (): InternalState => ({
  chatFilesFetchedAt: 0,
  todosOpen: false,
  recentsServerHasMore: true,
  headSync: null,
  pendingRenames: new Map(),
  pendingDeletes: new Set(),
})

/** Counters that detect outdated work. They only increase, and a sign-out increases all of them. */
export const createGenerations = () => ({
  /** Increases with every chat that is opened, so that each gets a new view. */
  sessionKey: 0,
  chatFilesSeq: 0,
  /** Increases whenever the content of the side pane changes. */
  paneSeq: 0,
  /** Increases whenever the home opens. The main process includes it in its answers. */
  todosOpenGeneration: 0,
  todosRefreshGeneration: 0,
  todosReadGeneration: 0,
})
