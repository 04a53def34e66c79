import { createAiWritePanelFields } from '#renderer/compose/ai-write/panel-state.ts'
import type { AiWriteParkedState } from '#renderer/compose/ai-write/park-store.ts'

/** The open panel of the writing assistant, as its composer gives it away. */
export const parkedAssistant = (prompt: string): AiWriteParkedState => ({
  editorHtml: '',
  cleanBody: '',
  scrollTop: 0,
  waitingSignature: null,
  selection: null,
  session: { kind: 'idle', hasSelection: false, initialMode: 'ai_write', preview: null },
  panel: {
    ...createAiWritePanelFields(),
    prompt,
    generatedContainerId: 'ai-generated-1',
    originalContainerId: null,
  },
})
