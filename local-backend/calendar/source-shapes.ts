// The shapes of requests about subscriptions.

import { z } from 'zod'
import { isValidHexColor } from '#shared/calendar/constants.ts'

/**
 * Checks the requests that look up, add, change and sign in to subscriptions, and derives their
 * types from the same schemas.
 */
export const Discovery = z.object({ input: z.string() })

const Login = z.object({ username: z.string(), password: z.string() })

export const NewSource = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('ics'), url: z.string(), display_name: z.string().optional() }),
  Login.extend({ kind: z.literal('caldav'), url: z.string(), display_name: z.string().optional() }),
])
export type NewSource = z.infer<typeof NewSource>

export const SourceChange = z.object({
  display_name: z.string().min(1).optional(),
  poll_interval_s: z.number().positive().optional(),
  color: z.string().refine(isValidHexColor).optional(),
  calendar_enabled: z.record(z.string(), z.boolean()).optional(),
})
export type SourceChange = z.infer<typeof SourceChange>

/**
 * The order matters: an object with a `url` matches the first shape, which drops a password sent
 * with it. Without a username, the stored one stays in use.
 */
export const SourceCredentials = z.union([z.object({ url: z.string() }), Login.partial({ username: true })])
export type SourceCredentials = z.infer<typeof SourceCredentials>
