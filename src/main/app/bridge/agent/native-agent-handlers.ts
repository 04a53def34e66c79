/*
 * Passes the window's calls about the agent on to the agent service, and calendar confirmations to
 * the home service. Every call runs inside `answer`, which gives the window an envelope with the
 * outcome. Nothing is stored between calls, so the request or `reqId` handed on is all that ties a
 * call to its turn.
 */
import type { NativeAgentHomeService } from '#main/agent/home/home-service.ts'
import type { NativeAgentService } from '#main/agent/turns/turn-service.ts'
import type { AuthService } from '#main/session/auth-service.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type NativeAgentServices = Readonly<{
  nativeAgentService: NativeAgentService
  nativeAgentHomeService: Pick<NativeAgentHomeService, 'confirmCalendar'>
  auth: Pick<AuthService, 'getSession'>
}>

export const nativeAgentHandlers = (services: NativeAgentServices) => {
  const { nativeAgentService: agent, nativeAgentHomeService: home, auth } = services
  return {
    send: (_window, request) => answer(() => agent.send(request)),
    inject: (_window, request) => answer(() => agent.inject(request)),
    answer: (_window, request) => answer(() => agent.answer(request)),
    deckWatch: (_window, request) => answer(() => agent.deckWatch(request)),
    cancel: (_window, reqId) => answer(() => agent.cancel(reqId)),
    detach: (_window, reqId) => answer(() => agent.detach(reqId)),
    prewarm: () => answer(() => agent.armPrewarm()),
    // The session is read when the rating arrives; without one, `dorovId` is undefined and the
    // rating is still passed on.
    submitRating: (_window, rating) => answer(() => agent.submitRating(rating, auth.getSession()?.dorovId)),
    abortSubagent: (_window, request) => answer(() => agent.abortSubagent(request)),
    calendarConfirm: (_window, confirmed) => answer(() => home.confirmCalendar(confirmed)),
  } satisfies Partial<HandlersOf<'nativeAgent'>>
}
