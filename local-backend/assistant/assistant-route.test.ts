/*
 * Calls every endpoint that the modules of the assistant's route folder export, in the session of
 * the own user, and expects 403 each time. As the routes are read from the folder, a new one is
 * covered without being listed here.
 */
import { readdir } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import type { Route } from '../router.ts'
import { sessions } from '../sessions.ts'

const FOLDER = new URL('../routes/assistant/', import.meta.url)

test('no route of the assistant answers the own user from a script', async () => {
  const { users, origins } = await startBackend({ messagesPerMailbox: 0 })
  const headers = { cookie: `session_id=${users.own?.of(sessions).open()}` }
  const files = (await readdir(FOLDER)).filter(name => !name.endsWith('.test.ts'))
  const routes: Route[] = (
    await Promise.all(files.map(async name => (await import(new URL(name, FOLDER).href)).default))
  ).flat()
  const answers = await Promise.all(
    routes.map(async ({ endpoint }) => {
      const [method, path] = endpoint.split(' ')
      const { status } = await fetch(origins.default + path, { method, headers })
      return [endpoint, status]
    }),
  )
  // Without this line, the next check would also pass if the folder gave no routes.
  expect(answers).toContainEqual(['POST /api/translate/batch', 403])
  expect(answers.filter(([, status]) => status !== 403)).toEqual([])
})
