// Where the composer of an agent's draft hands its questions over: to the conversation that has opened the draft.

import type { InjectionKey, Ref } from 'vue'
import type { AgentReceiver } from './agent-file-modal-store.ts'

/** While it is null there is no such conversation, and the composer offers nothing. */
export const AI_WRITE_AGENT_TARGET: InjectionKey<Readonly<Ref<AgentReceiver | null>>> =
  Symbol('aiWriteAgentTarget')
