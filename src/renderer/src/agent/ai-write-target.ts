// Where the composer of an agent's draft sends its questions: to the conversation that has opened the draft.

import type { InjectionKey, Ref } from 'vue'
import type { AgentReceiver } from './agent-file-modal-store.ts'

/** Null while no conversation can take questions. The composer then offers none. */
export const AI_WRITE_AGENT_TARGET: InjectionKey<Readonly<Ref<AgentReceiver | null>>> =
  Symbol('aiWriteAgentTarget')
