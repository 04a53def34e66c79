/*
 * Connects the to-do, taxonomy, identity, calendar and cold-start requests of the agent's home to
 * its service. Arguments are read inside the function given to `answer`, so a throw while checking
 * them is handled like a failure of the service.
 */
import type { NativeAgentHomeService } from '#main/agent/home/home-service.ts'
import { filledText, finiteNumber } from '#shared/read-fields.ts'
import { answer } from '../envelope.ts'
import { requireText } from '../mail/mail-calls.ts'
import type { HandlersOf } from '../registrar.ts'

type AgentTodoServices = Readonly<{ nativeAgentHomeService: NativeAgentHomeService }>

/**
 * Typed as a part of the `nativeAgent` table, so it need not cover the whole namespace.
 */
export const agentTodoHandlers = ({ nativeAgentHomeService: home }: AgentTodoServices) =>
  ({
    homeTodosCached: () => answer(() => home.getCachedTodos()),
    // A call without an argument reaches `finiteNumber` as undefined instead of throwing here.
    homeTodosOpen: (_window, opening) => answer(() => home.openTodos(finiteNumber(opening?.openGeneration))),
    homeTodosClose: () => answer(() => home.closeTodos()),
    homeRefreshTodos: () => answer(() => home.refreshTodosNow()),
    homeRefreshTaxonomy: () => answer(() => home.refreshTaxonomy()),
    homeIdentity: () => answer(() => home.getIdentity()),
    // The account and the message go through `requireText`; only the thread goes through the laxer
    // `filledText`.
    homeResolveCalendarEvent: (_window, invitation) =>
      answer(() =>
        home.resolveCalendarEvent(
          requireText(invitation?.accountEmail),
          requireText(invitation?.messageId),
          filledText(invitation?.threadId),
        ),
      ),
    homeColdStart: () => answer(() => home.getColdStart()),
    homeColdStartRetry: () => answer(() => home.retryColdStart()),
  }) satisfies Partial<HandlersOf<'nativeAgent'>>
