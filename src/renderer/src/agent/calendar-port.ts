// What the calendar asks of the files that the agent has made.

import type { Pinia } from 'pinia'
import { NOOP_QORCAL_AGENT_PORT, type QorcalAgentPort } from '#renderer/core/ports/calendar-agent-port.ts'
import { useAgentFileModalStore } from './agent-file-modal-store.ts'

export const createQorcalAgentPort = (pinia: Pinia): QorcalAgentPort => ({
  ...NOOP_QORCAL_AGENT_PORT,
  closeAgentFileModal: () => useAgentFileModalStore(pinia).close(),
  registerCalendarDraftPreview: preview =>
    useAgentFileModalStore(pinia).registerCalendarDraftPreview(preview),
})
