/*
 * Checks a batch of usage events, hands the permitted ones to `onTracked` and answers with how
 * many were taken and dropped.
 */
import { z } from 'zod'
import { ANONYMOUS_OK_EVENTS } from '#shared/telemetry/event-sets.ts'
import { json } from '../answers.ts'
import { route } from '../router.ts'

/**
 * 524,288 bytes for the whole request body.
 */
const MAX_BODY_BYTES = 512 * 1024

const filled = z.string().min(1)

/**
 * Loose objects keep additional fields. One malformed event refuses the whole batch.
 */
const Batch = z.object({
  events: z.array(
    z.looseObject({
      product: filled,
      event_name: filled,
      event_time: filled,
      platform: filled,
      properties: z.looseObject({ event_id: filled }),
    }),
  ),
})

/** Accepts usage events. Without a valid session only those that are allowed before a sign-in. */
export default [
  route(
    'POST /api/tracking/',
    (request, { signedIn, onTracked }) => {
      const { events } = request.readBody(Batch)
      // Asked once, so one answer holds for the whole batch.
      const isSignedIn = signedIn() !== undefined
      const taken = events.filter(event => isSignedIn || ANONYMOUS_OK_EVENTS.has(event.event_name))
      onTracked(taken)
      return json({ accepted: taken.length, dropped: events.length - taken.length })
    },
    { maxBodyBytes: MAX_BODY_BYTES },
  ),
]
