/*
 * Serves the triage of mail for the assistant: one route lists what was triaged over a number of
 * hours, the other settles one conversation in one account and answers 404 when no mailbox has it.
 */
import { z } from 'zod'
import { assistantRoute } from '../../ai/assistant-route.ts'
import { settleThread, triageMail } from '../../ai/triage.ts'
import { ok, refusal } from '../../answers.ts'

/**
 * A query value arrives as text, so "48" becomes 48. Without one the window is 24 hours; zero and
 * negative numbers are rejected.
 */
const Hours = z.object({ hours: z.coerce.number().positive().default(24) })
const Settled = z.object({
  account: z.string(),
  thread_id: z.string(),
  action: z.enum(['replied', 'archived', 'unsubscribed', 'dismissed']),
})

export default [
  assistantRoute('GET /api/inbox-brain/triage/today', (request, store) =>
    ok({ data: triageMail(store, request.readQuery(Hours).hours) }),
  ),

  assistantRoute('POST /api/inbox-brain/triage/action', (request, store) => {
    const { account, thread_id: threadId } = request.readBody(Settled)
    return settleThread(store, { account, threadId })
      ? ok()
      : refusal(404, 'thread_not_found', 'No mailbox has this conversation')
  }),
]
