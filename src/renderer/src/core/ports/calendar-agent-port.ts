// What the calendar asks of the assistant's files. A window's root provides the port.

import { type InjectionKey, inject } from 'vue'
import { digestOf } from '#shared/digest.ts'

export type CalendarDraft = Readonly<{ content: string; projectId: string; path: string }>

export type QorcalAgentPort = Readonly<{
  markDraftConfirmed(projectId: string, path: string): void
  /** Whoever reads the file waits until it is written. */
  trackWriteBack(projectId: string, path: string, write: Promise<unknown>): void
  /** How the file reads by now. The project may still have the text that `keepText` has replaced. */
  currentText(file: CalendarDraft): string
  /** How the project has the file, also when another device has changed it. Null when it cannot be read. */
  readStoredText(file: CalendarDraft): Promise<string | null>
  /** Remembers on this device what is being written into the file, which can fail. */
  keepText(file: CalendarDraft, text: string): void
  /** The `draftId` of a create whose end was never heard of. Sent again, it makes no second event. */
  unfinishedCreate(file: CalendarDraft): string | undefined
  /** Without a `draftId` it is finished. */
  keepUnfinishedCreate(file: CalendarDraft, draftId?: string): void
  closeAgentFileModal(): void
  /** The preview answers whether it shows the draft itself. The result removes it again. */
  registerCalendarDraftPreview?(preview: (draft: CalendarDraft) => boolean): () => void
}>

/**
 * The `draftId` of a create that a to-do proposes. It goes on offering its event, here and on other devices, and whoever
 * creates the same one again makes no second. `choices` is what the user has decided beside the text of the proposal.
 */
export const suggestedDraftId = (content: string, ...choices: readonly unknown[]): string =>
  `qorcal-${digestOf(JSON.stringify([content, ...choices])).toHex()}`

/** Shown when an action fails for a reason that has no text of its own. */
export const CONFIRM_ERROR_FALLBACK_KEY = 'agent.qorcal.confirmFailed'

export const QORCAL_AGENT_PORT_KEY: InjectionKey<QorcalAgentPort> = Symbol('qorcalAgentPort')

export const NOOP_QORCAL_AGENT_PORT: QorcalAgentPort = {
  markDraftConfirmed() {},
  trackWriteBack() {},
  currentText: ({ content }) => content,
  readStoredText: async () => null,
  keepText() {},
  unfinishedCreate: () => undefined,
  keepUnfinishedCreate() {},
  closeAgentFileModal() {},
}

export const useQorcalAgentPort = (): QorcalAgentPort => inject(QORCAL_AGENT_PORT_KEY, NOOP_QORCAL_AGENT_PORT)
