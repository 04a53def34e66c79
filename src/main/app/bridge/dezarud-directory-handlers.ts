/*
 * Answers a page's look-ups of agents, members and destinations through the Dezarud service. Each
 * handler gives answerLogged its namespace and its own name along with the work. Cached agents and
 * refreshed agents are separate calls, so the page chooses between them. The Partial check does
 * not report handlers that are absent here.
 */
import type { DezarudService } from '#main/agent/workspace/dezarud-service.ts'
import { answerLogged } from './answer-logged.ts'
import type { HandlersOf } from './registrar.ts'

export type DezarudDirectoryServices = Readonly<{
  dezarudService: Pick<
    DezarudService,
    'cachedAgents' | 'refreshAgents' | 'searchMembers' | 'resolveDestination'
  >
}>

export const dezarudDirectoryHandlers = ({ dezarudService }: DezarudDirectoryServices) =>
  ({
    dezarudAgentsCached: () =>
      answerLogged('nativeAgent', 'dezarudAgentsCached', () => dezarudService.cachedAgents()),
    dezarudAgents: () => answerLogged('nativeAgent', 'dezarudAgents', () => dezarudService.refreshAgents()),
    dezarudMemberSearch: (_window, search) =>
      answerLogged('nativeAgent', 'dezarudMemberSearch', () =>
        dezarudService.searchMembers(search.serverId, search.query, search.limit),
      ),
    dezarudResolve: (_window, selection) =>
      answerLogged('nativeAgent', 'dezarudResolve', () => dezarudService.resolveDestination(selection)),
  }) satisfies Partial<HandlersOf<'nativeAgent'>>
