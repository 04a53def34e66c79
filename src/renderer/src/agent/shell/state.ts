// All that the shell of the agent holds, with its first values. Each field is a shallow ref: a list, map or set is
// replaced, never changed in place.

import type { AgentAttachment } from '#renderer/core/ports/agent-attach-port.ts'
import type { AgentRecent, ProjectFileEntry } from '#shared/types/agent-home.ts'
import type { AgentTodo, TodoRefreshState, TodoTaxonomy } from '#shared/types/agent-todo.ts'
import type { DezarudChatAgent, DezarudSelection } from '#shared/types/dezarud.ts'
import type { SeedParts } from '../chat/prompt/composer-state.ts'
import type { AgentPaneFile, EmailAttachmentRef, PrivateFileRef, SkillRef } from '../session/types.ts'

/** Answers whether it keeps the user in the chat. Then it calls `leave` once they have agreed to lose their work. */
export type ChatLeaveGuard = (leave: () => void) => boolean

/** The first message of the chat that is entered next. */
type ChatSeed = {
  chatSeed: string
  chatSeedImages: readonly string[]
  chatSeedFiles: readonly PrivateFileRef[]
  /** Shown in place of the text. */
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
  /** The user has just named the open conversation so. */
  chatTitleOverride: string | null
  chatLeaveGuard: ChatLeaveGuard | null
  historyCollapsed: boolean
  /** What the agent has delivered in the open conversation. */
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
  /** Of the project, while the user looks through them. */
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

/** The first two open a dialog. The others wait for the home, which empties each when it takes it up. */
type Requests = {
  renameTarget: Readonly<{ id: string; name: string }> | null
  shareTarget: Readonly<{ id: string; title: string }> | null
  pendingAttach: AgentAttachment | null
  /** A text for the prompt. */
  pendingHomeSeed: string | null
  /** The skill to show among the user's skills: its source, a colon and its slug. Empty shows none. */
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
  /** "loading" until the first snapshot, "unavailable" when there is none, then the word of the main process. */
  todosSource: string
  todosSnapshotVersion: string
  todosTaxonomy: TodoTaxonomy | null
  todosRefreshState: TodoRefreshState
  /** Their mail is dealt with, but the server has not heard that this completes them. */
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
  /** The past conversations, newest first. */
  recents: readonly AgentRecent[]
  recentsLoading: boolean
  recentsRefreshing: boolean
  /** The newest ones of the server are among them. */
  recentsHeadSynced: boolean
  recentsLoadingMore: boolean
  recentsHasMore: boolean
  /** Of all conversations on the device, without those on screen. */
  agentUnreadTotal: number
  lastDeletedRecentId: string | null
  /** The agent works in them. */
  generatingProjectIds: ReadonlySet<string>
  /** The conversation that each part of the window shows, by the name of that part. */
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

/** What screens read. */
export const createShellState = () => ({
  ...createChat(),
  ...createSidePane(),
  ...createRequests(),
  ...createTodos(),
  ...createRecents(),
  /** What the user has begun to write of a new automation. The home closes when they look at another one. */
  automationRequest: '',
  /** The agent of a team that is to run it. */
  automationAgent: null as DezarudChatAgent | null,
})

/** What the files of the store keep for themselves. */
export type InternalState = {
  /** Epoch milliseconds at which the list of `chatFiles` was asked for; 0 when due. Their addresses end after a while. */
  chatFilesFetchedAt: number
  todosOpen: boolean
  /** The server has conversations that are older than those of the device. */
  recentsServerHasMore: boolean
  headSync: Promise<void> | null
  /** The new name of each conversation, until the device knows it. */
  pendingRenames: ReadonlyMap<string, string>
  /** Deleted, while the device may still list them. */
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

/** Numbers that fence stale work. They only rise, and a sign-out raises them all. */
export const createGenerations = () => ({
  /** With every chat that is entered, which gets a view of its own. */
  sessionKey: 0,
  chatFilesSeq: 0,
  /** Whenever the side pane begins to show something else. */
  paneSeq: 0,
  /** With every opening of the home. The main process repeats it. */
  todosOpenGeneration: 0,
  todosRefreshGeneration: 0,
  todosReadGeneration: 0,
})
