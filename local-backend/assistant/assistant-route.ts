import { type Answer, refusal } from '../answers.ts'
import { type Endpoint, type RouteRequest, userRoute } from '../router.ts'
import type { UserStore } from '../store/user-store.ts'

/** Answers from a script, which nobody may take for help with mail of their own. */
export const assistantRoute = (
  endpoint: Endpoint,
  handle: (request: RouteRequest, store: UserStore) => Answer | Promise<Answer>,
) =>
  userRoute(endpoint, (request, store) =>
    store.sample
      ? handle(request, store)
      : refusal(403, 'no_assistant', 'A local backend has no assistant for your own mail'),
  )
