// Switches between the home and a chat, and prepares the first message of the next chat.

import { computed } from 'vue'
import type { AgentAttachment } from '#renderer/core/ports/agent-attach-port.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'
import type { SeedParts } from '../chat/prompt/composer-state.ts'
import type { EmailAttachmentRef, PrivateFileRef, SkillRef } from '../session/types.ts'
import type { chatFiles } from './chat-files.ts'
import type { ShellContext } from './context.ts'
import type { sidePane } from './side-pane.ts'
import type { ChatLeaveGuard } from './state.ts'

export type ChatStart = Readonly<{
  /** The text of the first message. */
  seed?: string
  images?: readonly string[]
  files?: readonly PrivateFileRef[]
  /** The bubble shows this instead of the text. */
  displayText?: string
  sessionState?: Readonly<Record<string, unknown>>
  /** The initial state of the new conversation. */
  createSessionState?: Readonly<Record<string, unknown>>
  emailAttachment?: EmailAttachmentRef
  skill?: SkillRef
  dezarudDestination?: DezarudSelection
  parts?: SeedParts
  /** The past conversation to open. */
  projectId?: string
}>

export const chat = ({ state, generations, actions }: ShellContext<typeof chatFiles | typeof sidePane>) => {
  /**
   * Returns false if the guard keeps the user in the chat. The guard gets the complete step, to repeat it once the user has
   * agreed.
   */
  const leaveChat = (step: () => void): boolean => !state.chatLeaveGuard?.(step)

  const forgetFiles = (): void => {
    void actions.refreshChatFiles(null)
    actions.closePane()
  }

  const enterChat = (start: ChatStart = {}): void => {
    if (!leaveChat(() => enterChat(start))) return
    Object.assign(state, {
      chatSeed: start.seed ?? '',
      chatSeedImages: start.images ?? [],
      chatSeedFiles: start.files ?? [],
      chatSeedDisplay: start.displayText ?? null,
      chatSeedSessionState: start.sessionState ?? null,
      chatSeedCreateSessionState: start.createSessionState ?? null,
      chatSeedEmailAttachment: start.emailAttachment ?? null,
      chatSeedSkill: start.skill ?? null,
      chatSeedDezarudDestination: start.dezarudDestination ?? null,
      chatSeedParts: start.parts ?? null,
      chatProjectId: start.projectId ?? null,
      chatTitleOverride: null,
      view: 'chat',
      pendingAttach: null,
      pendingHomeSeed: null,
      shareTarget: null,
    } satisfies Partial<typeof state>)
    forgetFiles()
    generations.sessionKey++
  }

  /** Also closes the files beside the chat. */
  const showHome = (): void => {
    state.view = 'home'
    actions.closePane()
  }

  const backToHome = (): void => {
    if (leaveChat(backToHome)) showHome()
  }

  const requestAttach = (attachment: AgentAttachment): void => {
    if (!leaveChat(() => requestAttach(attachment))) return
    state.pendingAttach = attachment
    showHome()
  }

  return {
    chatTitle: computed(
      () =>
        state.chatTitleOverride ?? state.recents.find(({ id }) => id === state.chatProjectId)?.name ?? null,
    ),
    enterChat,
    newChat: (): void => enterChat(),
    openProject: (projectId: string): void => enterChat({ projectId }),
    backToHome,
    requestAttach,

    /** Called when the server has created the conversation of a new chat. */
    adoptChatProject(projectId: string): void {
      if (!projectId || state.chatProjectId !== null || state.view !== 'chat') return
      state.chatProjectId = projectId
      void actions.refreshChatFiles(projectId)
    },

    /** Shows the home without asking the guard of the chat, because the conversation was deleted. */
    leaveDeletedChat(): void {
      state.chatLeaveGuard = null
      state.view = 'home'
      state.chatProjectId = null
      state.chatTitleOverride = null
      forgetFiles()
    },

    setChatLeaveGuard(guard: ChatLeaveGuard | null): void {
      state.chatLeaveGuard = guard
    },
    toggleHistory(): void {
      state.historyCollapsed = !state.historyCollapsed
    },

    /** Asks no guard: the skill was added from the chat itself, so the user loses nothing there. */
    openSkillsManagerAfterInstall(skillKey: string): void {
      state.pendingSkillsManager = skillKey
      showHome()
    },

    // Resets the target first, so that watchers notice a repeated request, even if the dialog was left open on another
    // screen.
    openRename(id: string, name: string): void {
      state.renameTarget = null
      state.renameTarget = { id, name }
    },
    closeRename(): void {
      state.renameTarget = null
    },
    openShare(id: string, title: string): void {
      state.shareTarget = null
      state.shareTarget = { id, title }
    },
    closeShare(): void {
      state.shareTarget = null
    },
  }
}
