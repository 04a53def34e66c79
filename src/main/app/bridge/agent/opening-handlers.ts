// Starts and resumes conversations with the agent, or with one of the user's agents of a team.

import type { NativeAgentService } from '#main/agent/turns/turn-service.ts'
import type { DezarudService } from '#main/agent/workspace/dezarud-service.ts'
import type { AgentResumeRequest, AgentStartRequest } from '#shared/types/agent-requests.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerAgent } from './answer-agent.ts'
import { type DezarudAgentServices, requireDezarudAgentFeature } from './dezarud-handlers.ts'

export type AgentOpeningServices = DezarudAgentServices &
  Readonly<{
    nativeAgentService: Pick<NativeAgentService, 'start' | 'resume' | 'openAfter'>
    dezarudService: Pick<DezarudService, 'listChatAgents'>
  }>

export const agentOpeningHandlers = (services: AgentOpeningServices) => {
  const { nativeAgentService: agent, dezarudService } = services

  // `run` is called only for a request without a team's agent. Otherwise `openAfter` gets the
  // request itself, for a start and a resume alike.
  const open = (request: AgentStartRequest | AgentResumeRequest, run: () => void) =>
    answer(async () => {
      if (!request.dezarudTarget) return run()
      // The check is handed over as a function instead of being awaited first, so the agent
      // service already has the request while the check is pending, and a cancel in that time can
      // still stop it. If the check throws, `answer` turns that into `success: false` with the
      // error's message.
      await agent.openAfter(() => requireDezarudAgentFeature(services, request), request)
    })

  return {
    ...answerAgent({
      dezarudChatAgents: () => dezarudService.listChatAgents(),
    }),

    start: (_window, request) => open(request, () => agent.start(request)),
    resume: (_window, request) => open(request, () => agent.resume(request)),
  } satisfies Partial<HandlersOf<'nativeAgent'>>
}
