/*
 * Wraps handlers for routes of the calendar. For a user with sample data, the handler gets the
 * calendar that belongs to the store of the request; for others it does not run, and a fallback
 * answers instead.
 */
import type { Answer } from '../answers.ts'
import type { Endpoint, ParametersOf } from '../http/endpoints.ts'
import { type Route, type RouteRequest, userRoute } from '../router.ts'
import type { UserStore } from '../store/user-store.ts'
import type { Calendar } from './calendar.ts'
import { calendarRefusal } from './calendar-refusal.ts'

type Handler<Text extends Endpoint> = (
  request: RouteRequest<ParametersOf<Text>>,
  calendar: Calendar,
  store: UserStore,
) => Answer | Promise<Answer>

/**
 * The module is imported on the first call, and later calls get the same module again.
 */
export const openCalendar = async (store: UserStore): Promise<Calendar> => {
  const { calendar } = await import('./calendar.ts')
  return store.of(calendar)
}

/** Defines a route of the calendar. A user without calendars gets `answerOthers`, or is refused. */
export const calendarRoute = <Text extends Endpoint>(
  endpoint: Text,
  handle: Handler<Text>,
  { answerOthers = refuseOthers, ...options }: { answerOthers?: () => Answer; maxBodyBytes?: number } = {},
): Route =>
  userRoute(
    endpoint,
    async (request, store) =>
      store.sample ? handle(request, await openCalendar(store), store) : answerOthers(),
    options,
  )

/**
 * Returns the answer of the refusal instead of throwing it, as `answerOthers` has to give an
 * `Answer`.
 */
const refuseOthers = (): Answer =>
  calendarRefusal(404, 'account_unresolved', 'No calendar is connected').answer
