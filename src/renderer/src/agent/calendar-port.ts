// What the calendar can ask about files that the agent has made.

import type { Pinia } from 'pinia'
import { getLogger } from '#renderer/core/logger.ts'
import type { QorcalAgentPort } from '#renderer/core/ports/calendar-agent-port.ts'
import { messageOf } from '#shared/outside-values.ts'
import {
  readUnfinishedCreate,
  readVedovudTerminalContent,
  writeUnfinishedCreate,
  writeVedovudTerminalContent,
} from './drafts/draft-binding.ts'
import { markDraftTerminal } from './drafts/end-states.ts'
import { trackWriteBack } from './drafts/write-backs.ts'
import { readFileText } from './files/fetch-text.ts'
import { readRosterFile } from './files/roster.ts'

/** Logs a failure instead of throwing: the device's storage can be full. */
const tryToKeep = (what: string, keep: () => void): void => {
  try {
    keep()
  } catch (error) {
    getLogger('QorcalCard').warn(`[QorcalCard] ${what} not kept reason:${messageOf(error)}`)
  }
}

export const createQorcalAgentPort = (pinia: Pinia): QorcalAgentPort => ({
  markDraftConfirmed: (projectId, path) => markDraftTerminal(projectId, path, 'confirmed'),
  trackWriteBack,
  // A kept text that is empty still counts; the original content steps in when nothing was kept.
  currentText: ({ content, ...scope }) => readVedovudTerminalContent(scope, content) ?? content,
  // Gives null when the roster has no such file or no download address for it.
  async readStoredText({ projectId, path }) {
    const { downloadUrl } = (await readRosterFile(projectId, { name: path, path })) ?? {}
    return downloadUrl ? readFileText(downloadUrl) : null
  },
  // The text is kept under the original content, by which `currentText` looks it up. The caller
  // must go on passing that content, not the confirmed text.
  keepText: ({ content, ...scope }, text) =>
    tryToKeep('confirmed text', () => writeVedovudTerminalContent(scope, [content], text)),
  unfinishedCreate: ({ content, ...scope }) => readUnfinishedCreate(scope, content),
  keepUnfinishedCreate: ({ content, ...scope }, draftId) =>
    tryToKeep('unfinished create', () => writeUnfinishedCreate(scope, content, draftId)),
  closeAgentFileModal: () => void loadModal(pinia).then(modal => modal.close()),
  // The modal's store may still be loading when the caller unregisters. Removal waits for the same
  // promise, so it cannot overtake the registration.
  registerCalendarDraftPreview(preview) {
    const removing = loadModal(pinia).then(modal => modal.registerCalendarDraftPreview(preview))
    return () => void removing.then(remove => remove())
  },
})

/**
 * The import runs on first use, so creating the port does not load the modal. The store is given
 * `pinia` explicitly, as this can run outside a component.
 */
const loadModal = async (pinia: Pinia) =>
  (await import('./agent-file-modal-store.ts')).useAgentFileModalStore(pinia)
