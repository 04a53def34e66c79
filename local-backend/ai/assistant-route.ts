import { type Answer, refusal } from '../answers.ts'
import { type Endpoint, type RouteRequest, userRoute } from '../router.ts'
import type { UserStore } from '../store/user-store.ts'

/** Refuses the user of "Your own mail", who must not take scripted answers for real help. */
export const refuseOwnMail = (store: UserStore): Answer | undefined =>
  store.sample
    ? undefined
    : refusal(403, 'no_assistant', 'A local backend has no assistant for your own mail')

export const assistantRoute = (
  endpoint: Endpoint,
  handle: (request: RouteRequest, store: UserStore) => Answer | Promise<Answer>,
) => userRoute(endpoint, (request, store) => refuseOwnMail(store) ?? handle(request, store))
