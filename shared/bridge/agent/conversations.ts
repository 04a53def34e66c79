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

/** Past conversations with the agent, and the files that it delivered in them. */
export const conversationOperations = {
  recentsListCache: operation<[request: RecentsPageRequest], AgentRecentsPage>(),
  recentsSyncHead: operation<[], RecentsSyncResult>(),
  /** Loads older conversations. */
  recentsSyncMore: operation<[], RecentsSyncResult>(),
  recentsRename: operation<[recent: Readonly<{ id: string; name: string }>], true>(),
  recentsDelete: operation<[recent: Readonly<{ id: string }>], true>(),
  /** Records that the user has looked at a conversation. */
  stampViewed: operation<[project: Project], true>(),

  homeProjectMessages: operation<[project: Project], ProjectHistory>(),
  homeChatSession: operation<[session: Project & Readonly<{ chatSessionId: string }>], ChatSessionPage>(),
  homeProjectFiles: operation<[project: Project], readonly ProjectFileEntry[]>(),
  /** Null when there is nothing to show yet, or it cannot be read. */
  homeDeckSlides: operation<[deck: Project & Readonly<{ deckName?: string }>], DeckSlideManifest | null>(),
  /** Fails once the address has expired. The project's list of files then has a new one. */
  homeFetchFileText: operation<[file: Readonly<{ url: string }>], string>(),
  /**
   * Replaces the text of a delivered file, once the user has changed what the agent proposes. `replaces` is
   * the SHA-256 of the expected old text in hexadecimal digits: the call fails when the file has another
   * text by now and the server can tell.
   */
  projectFileSave: operation<
    [file: Project & Readonly<{ path: string; content: string; replaces?: string }>],
    SavedProjectFile
  >(),
  getProjectShareState: operation<[project: Project], ProjectShareState>(),
  updateProjectShareState: operation<[sharing: ProjectSharing], ProjectShareState>(),

  /** Saves into the user's downloads folder. */
  saveFile: operation<[file: Readonly<{ filename: string; bytes: Uint8Array }>], SavedAgentFile>(),
  /** Shows a file in the system's file manager. Works only for files saved since the start. */
  revealSavedFile: operation<[file: Readonly<{ path: string }>], Readonly<{ revealed: boolean }>>(),
  /** Opens a file in the system's browser. */
  openFile: operation<[file: Readonly<{ url: string }>], true>(),
} as const
