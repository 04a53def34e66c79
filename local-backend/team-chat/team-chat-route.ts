/*
 * Wraps the handler of a team chat endpoint into a user route. Only a store with sample data gets
 * its chat opened and passed on. Any other user is refused before the handler runs.
 */
import { type Answer, refusal } from '../answers.ts'
import type { ParametersOf } from '../http/endpoints.ts'
import { type Endpoint, type RouteRequest, userRoute } from '../router.ts'
import type { UserStore } from '../store/user-store.ts'
import { type TeamChat, teamChat } from './team-chat.ts'

/** Large enough for the files that an application can send with a message. */
const MAX_BODY_BYTES = 24 * 2 ** 20

/**
 * The literal type of `endpoint` reaches `ParametersOf`, so a handler sees the parameters of its
 * own path.
 */
export const teamChatRoute = <Text extends Endpoint>(
  endpoint: Text,
  handle: (
    request: RouteRequest<ParametersOf<Text>>,
    chat: TeamChat,
    store: UserStore,
  ) => Answer | Promise<Answer>,
) =>
  userRoute(
    endpoint,
    (request, store) =>
      store.sample
        ? handle(request, store.of(teamChat), store)
        : refusal(403, 'dezarud_unavailable', 'A local backend has no team chat for your own mail'),
    { maxBodyBytes: MAX_BODY_BYTES },
  )
