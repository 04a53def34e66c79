/*
 * Takes reports and logs from the application and stores them under a new id, which it returns.
 * The body is checked first, and an archive that it names must already be among the stored files,
 * or the answer is a 400 and nothing is kept.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { ok, refusal } from '../answers.ts'
import { findStoredFile } from '../mail/files.ts'
import { userRoute } from '../router.ts'
import { keptRecords } from '../store/kept.ts'

const Registration = z.object({
  feedback_type: z.enum(['debug_log', 'issue_report']),
  session_id: z.string(),
  description: z.string(),
  created_at: z.number(),
  app_id: z.string(),
  client_id: z.string(),
  blob_path: z.string().optional(),
  file_format: z.literal('zip').optional(),
})

/** Reports and logs that the application has sent, by their id. They are only stored. */
export const registeredFeedback = keptRecords<z.infer<typeof Registration>>('registered feedback')

export default [
  userRoute('POST /api/voice-realtime/feedback/submit', (request, store) => {
    const registration = request.readBody(Registration)
    // A registration without an archive passes, as blob_path is optional.
    if (registration.blob_path && !findStoredFile(store, registration.blob_path))
      return refusal(400, 'file_not_found', 'There is no such archive')
    const id = randomUUID()
    store.of(registeredFeedback).set(id, registration)
    return ok({ data: { feedback_id: id } })
  }),
]
