/*
 * Calls each endpoint that loadRoutes finds under ai/ with the session of the user of "Your own
 * mail" and expects 403 from it, so a route that skips the refusal fails here.
 */
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { loadRoutes } from '../http/load-routes.ts'
import { sessions } from '../sessions.ts'

test('no route of the assistant gives "Your own mail" a scripted answer', async () => {
  const { users, origins } = await startBackend({ messagesPerMailbox: 0 })
  const headers = { cookie: `session_id=${users.own?.of(sessions).open()}` }
  const answers = await Promise.all(
    (await loadRoutes('ai/')).map(async ({ endpoint }) => {
      const [method, path] = endpoint.split(' ')
      const { status } = await fetch(origins.default + path, { method, headers })
      return [endpoint, status]
    }),
  )
  // Without one known endpoint, an empty route list would pass the next check.
  expect(answers).toContainEqual(['POST /api/translate/batch', 403])
  expect(answers.filter(([, status]) => status !== 403)).toEqual([])
})
