// What the calendar asks of the assistant's files. A window's root provides the port.

import { type InjectionKey, inject } from 'vue'
import { digestOf } from '#shared/digest.ts'

export type CalendarDraft = Readonly<{ content: string; projectId: string; path: string }>

export type QorcalAgentPort = Readonly<{
  markDraftConfirmed(projectId: string, path: string): void
  /** Makes everybody who reads the file wait until it is written. */
  trackWriteBack(projectId: string, path: string, write: Promise<unknown>): void
  /** Returns the text of the file by now. The project may still have the text that `keepText` has replaced. */
  currentText(file: CalendarDraft): string
  /** Reads the text that the project has, also when another device has changed it. Null when it cannot be read. */
  readStoredText(file: CalendarDraft): Promise<string | null>
  /** Remembers on this device what is being written into the file, which can fail. */
  keepText(file: CalendarDraft, text: string): void
  /** Returns the `draftId` of a create whose result never arrived. Sent again with it, it makes no second event. */
  unfinishedCreate(file: CalendarDraft): string | undefined
  /** Remembers the `draftId` of a create that is being sent. Without one, the create is finished. */
  keepUnfinishedCreate(file: CalendarDraft, draftId?: string): void
  closeAgentFileModal(): void
  /** Registers a preview, which returns whether it shows the draft itself. Returns how to remove it again. */
  registerCalendarDraftPreview?(preview: (draft: CalendarDraft) => boolean): () => void
}>

/**
 * Returns the `draftId` for an event that a to-do proposes. The to-do goes on offering it, here and on other devices,
 * and creating the same one again makes no second event. `choices` is what the user has decided beside the text of the
 * proposal.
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
