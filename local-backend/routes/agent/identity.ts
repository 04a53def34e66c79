/*
 * Tells who the user is, and reports a single persona run, named after the user's id, as already
 * completed.
 */
import { assistantRoute } from '../../ai/assistant-route.ts'
import { json } from '../../answers.ts'

const PERSONA = '/api/inbox-brain/admin/persona'

export default [
  assistantRoute(`GET ${PERSONA}/me`, (_, { user }) =>
    json({ dorov_id: user.id, primary_email: user.email }),
  ),
  assistantRoute(`GET ${PERSONA}/runs`, (_, { user }) =>
    json({ runs: [{ id: `persona-${user.id}`, status: 'completed' }] }),
  ),
]
