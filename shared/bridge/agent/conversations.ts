import type {
  AgentRecentsPage,
  ChatSessionPage,
  DeckSlideManifest,
  ProjectFileEntry,
  ProjectHistory,
  ProjectShareState,
  ProjectSharing,
  RecentsPageRequest,
  RecentsSyncResult,
  SavedAgentFile,
  SavedProjectFile,
} from '#shared/types/agent-home.ts'
import { operation } from '../table.ts'

type Project = Readonly<{ projectId: string }>

/** The conversations of the past, and what the agent has delivered in them. */
export const conversationOperations = {
  recentsListCache: operation<[request: RecentsPageRequest], AgentRecentsPage>(),
  recentsSyncHead: operation<[], RecentsSyncResult>(),
  /** Older ones. */
  recentsSyncMore: operation<[], RecentsSyncResult>(),
  recentsRename: operation<[recent: Readonly<{ id: string; name: string }>], true>(),
  recentsDelete: operation<[recent: Readonly<{ id: string }>], true>(),
  /** The user has looked at it. */
  stampViewed: operation<[project: Project], true>(),

  homeProjectMessages: operation<[project: Project], ProjectHistory>(),
  homeChatSession: operation<[session: Project & Readonly<{ chatSessionId: string }>], ChatSessionPage>(),
  homeProjectFiles: operation<[project: Project], readonly ProjectFileEntry[]>(),
  /** Null: there is nothing to show yet, or it cannot be read. */
  homeDeckSlides: operation<[deck: Project & Readonly<{ deckName?: string }>], DeckSlideManifest | null>(),
  /** Fails once the address has expired; the project's files have a new one then. */
  homeFetchFileText: operation<[file: Readonly<{ url: string }>], string>(),
  /**
   * Replaces the text of a delivered file, once the user has changed what the agent proposes. With `replaces`, the SHA-256
   * of a text in hexadecimal digits, it fails when the file has another text by now and the server can tell.
   */
  projectFileSave: operation<
    [file: Project & Readonly<{ path: string; content: string; replaces?: string }>],
    SavedProjectFile
  >(),
  getProjectShareState: operation<[project: Project], ProjectShareState>(),
  updateProjectShareState: operation<[sharing: ProjectSharing], ProjectShareState>(),

  /** Into the user's downloads. */
  saveFile: operation<[file: Readonly<{ filename: string; bytes: Uint8Array }>], SavedAgentFile>(),
  /** In the system's file manager. Only files that were saved since the start. */
  revealSavedFile: operation<[file: Readonly<{ path: string }>], Readonly<{ revealed: boolean }>>(),
  /** In the system's browser. */
  openFile: operation<[file: Readonly<{ url: string }>], true>(),
} as const
