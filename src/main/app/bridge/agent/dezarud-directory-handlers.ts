/*
 * Gives a window the agents, the member search and the resolving of a destination, all straight
 * from one service. No condition is passed to answerAgent, so each call starts at once, and
 * failures are logged and returned.
 */
import type { DezarudService } from '#main/agent/workspace/dezarud-service.ts'
import { answerAgent } from './answer-agent.ts'

export type DezarudDirectoryServices = Readonly<{
  dezarudService: Pick<
    DezarudService,
    'cachedAgents' | 'refreshAgents' | 'searchMembers' | 'resolveDestination'
  >
}>

export const dezarudDirectoryHandlers = ({ dezarudService }: DezarudDirectoryServices) =>
  answerAgent({
    dezarudAgentsCached: () => dezarudService.cachedAgents(),
    dezarudAgents: () => dezarudService.refreshAgents(),
    dezarudMemberSearch: (_window, search) =>
      dezarudService.searchMembers(search.serverId, search.query, search.limit),
    dezarudResolve: (_window, selection) => dezarudService.resolveDestination(selection),
  })
