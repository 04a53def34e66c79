// The file that is shown over the window when the agent is docked beside the mail or the calendar. A chat on a screen of
// its own shows files in its side pane.

import { defineStore } from 'pinia'
import { computed, toRefs } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import type { AgentComposerHandoff } from '#renderer/core/ports/agent-dock.ts'
import type { CalendarDraft } from '#renderer/core/ports/calendar-agent-port.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { previewType } from './files/file-kind.ts'
import { type OpenOutcome, openDeliveredFile } from './files/open-delivered-file.ts'
import { type FileReference, readRoster } from './files/roster.ts'
import type { AgentPaneFile } from './session/types.ts'

/** Hands a question about a draft to the chat that has opened the draft. */
export type AgentReceiver = (handoff: AgentComposerHandoff) => void

/** Returns whether the calendar shows the draft itself. */
type CalendarDraftPreview = (draft: CalendarDraft) => boolean

type ModalState = {
  file: AgentPaneFile | null
  loading: boolean
  /** Shows the source of an HTML file instead of its page. */
  showSource: boolean
  /** Hides the dialog while the user works with the agent. The file stays loaded. */
  hiddenForHandoff: boolean
  agentReceiver: AgentReceiver | null
}

const createClosed = (): ModalState => ({
  file: null,
  loading: false,
  showSource: false,
  hiddenForHandoff: false,
  agentReceiver: null,
})

const log = getLogger('AgentFileModal')

export const useAgentFileModalStore = defineStore('agentFileModal', () => {
  const user = useUserScope()
  const state = user.state(createClosed)
  /** Counts requests and closings. Only the latest request may fill the dialog. */
  let request = 0
  user.onSignOut(() => void request++)
  let previewDraft: CalendarDraftPreview | null = null

  const close = (): void => {
    request++
    Object.assign(state, createClosed())
  }

  const isShownInCalendar = ({ name, path = '', projectId = '', content }: AgentPaneFile): boolean =>
    Boolean(content && previewType(name) === 'qorcal' && previewDraft?.({ content, projectId, path }))

  const show = (file: AgentPaneFile, receiver: AgentReceiver | null, isInCalendar: boolean): void => {
    if (isInCalendar && isShownInCalendar(file)) close()
    else Object.assign(state, { file, loading: false, hiddenForHandoff: false, agentReceiver: receiver })
  }

  return {
    ...toRefs(state),
    isOpen: computed(() => !state.hiddenForHandoff && (state.file !== null || state.loading)),

    open(file: AgentPaneFile, receiver: AgentReceiver | null = null, isInCalendar = false): void {
      request++
      state.showSource = false
      show(file, receiver, isInCalendar)
    },

    openProducedFile(
      projectId: string,
      reference: FileReference,
      receiver: AgentReceiver | null = null,
      isInCalendar = false,
    ): Promise<OpenOutcome> {
      request++
      const findRoster = async () => (await readRoster(projectId)) ?? []
      return openDeliveredFile(reference, {
        warn: line => log.warn(`[AgentFileModal] ${line}`),
        projectId,
        currentNumber: () => request,
        isLoading: () => state.loading,
        findRoster,
        readFreshRoster: findRoster,
        begin(_, needsText) {
          state.agentReceiver = receiver
          state.showSource = false
          // A dialog that opens here would only flash when the calendar takes the file.
          if (!needsText || (isInCalendar && previewDraft)) return
          Object.assign(state, { file: null, loading: true, hiddenForHandoff: false })
        },
        show: file => show(file, receiver, isInCalendar),
        close,
      })
    },

    close,
    toggleSource(): void {
      state.showSource = !state.showSource
    },
    hideForAgentHandoff(): void {
      state.hiddenForHandoff = true
    },
    /** Called when the chat that has set the receiver closes. */
    clearAgentReceiver(receiver: AgentReceiver): void {
      if (state.agentReceiver === receiver) state.agentReceiver = null
    },

    /** Replaces an earlier registration. The returned function removes this one. */
    registerCalendarDraftPreview(preview: CalendarDraftPreview): () => void {
      previewDraft = preview
      return () => {
        if (previewDraft === preview) previewDraft = null
      }
    },
  }
})
