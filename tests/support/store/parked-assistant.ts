import { createAiWritePanelFields } from '#renderer/compose/ai-write/panel-state.ts'
import type { AiWriteParkedState } from '#renderer/compose/ai-write/park-store.ts'

/** Creates the state of the writing assistant's open panel, as its composer returns it. */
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
