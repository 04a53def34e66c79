import { ANONYMOUS_OK_EVENTS } from '#shared/telemetry/event-sets.ts'
import { json } from '../answers.ts'
import { route } from '../router.ts'
import { sessions } from '../sessions.ts'

type TrackedEvent = Readonly<{
  product: string
  event_name: string
  event_time: string
  platform: string
  properties: Readonly<Record<string, unknown> & { event_id: string }>
}>

const MAX_BODY_BYTES = 512 * 1024

/** Every event that the backend took, in order, also one that came twice. */
export const trackedEvents = (): TrackedEvent[] => []

const isEvent = (value: TrackedEvent | null): value is TrackedEvent =>
  [value?.product, value?.event_name, value?.event_time, value?.platform, value?.properties?.event_id].every(
    text => typeof text === 'string' && text !== '',
  )

/** Answers like the backend: without a living session it takes only the events that it takes from anybody. */
export default [
  route('POST /api/tracking/', (request, store) => {
    if (request.body.length > MAX_BODY_BYTES) return json({ detail: 'Payload Too Large' }, 413)
    const { events } = request.json() as { events?: (TrackedEvent | null)[] }
    if (!Array.isArray(events) || !events.every(isEvent)) return json({ detail: 'Not a list of events' }, 400)
    const isSignedIn = store.of(sessions).userOf(request) !== undefined
    const taken = events.filter(event => isSignedIn || ANONYMOUS_OK_EVENTS.has(event.event_name))
    store.of(trackedEvents).push(...taken)
    return json({ accepted: taken.length, dropped: events.length - taken.length })
  }),
]
