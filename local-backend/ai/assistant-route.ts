import { type Answer, refusal } from '../answers.ts'
import { type Endpoint, type RouteRequest, userRoute } from '../router.ts'
import type { UserStore } from '../store/user-store.ts'

/** A script answers, and nobody may take that for help with mail of their own. */
export const refuseOwnMail = (store: UserStore): Answer | undefined =>
  store.sample
    ? undefined
    : refusal(403, 'no_assistant', 'A local backend has no assistant for your own mail')

export const assistantRoute = (
  endpoint: Endpoint,
  handle: (request: RouteRequest, store: UserStore) => Answer | Promise<Answer>,
) => userRoute(endpoint, (request, store) => refuseOwnMail(store) ?? handle(request, store))
