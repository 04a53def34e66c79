// What the calendar asks of the files that the agent has made.

import type { Pinia } from 'pinia'
import type { QorcalAgentPort } from '#renderer/core/ports/calendar-agent-port.ts'
import { useAgentFileModalStore } from './agent-file-modal-store.ts'
import { markDraftTerminal } from './drafts/end-states.ts'
import { trackWriteBack } from './drafts/write-backs.ts'

export const createQorcalAgentPort = (pinia: Pinia): QorcalAgentPort => ({
  markDraftConfirmed: (projectId, path) => markDraftTerminal(projectId, path, 'confirmed'),
  trackWriteBack,
  closeAgentFileModal: () => useAgentFileModalStore(pinia).close(),
  registerCalendarDraftPreview: preview =>
    useAgentFileModalStore(pinia).registerCalendarDraftPreview(preview),
})
