/*
 * Runs the tracking service in two real child processes with the same XDG_CONFIG_HOME, and checks
 * what a local backend receives. The first process has no session, stores its events and kills
 * itself; the second has a session and delivers them during its shutdown. Both import the service
 * by its absolute URL, because their scripts lie in a temporary folder.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { sessions } from '#local-backend/sessions.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'

test('events of a killed process are sent by the next one', async () => {
  const backend = await startBackend()
  const folder = temporaryFolder()
  const run = async (name: string, steps: string) => {
    const script = join(folder, `${name}.mjs`)
    const module = JSON.stringify(new URL('./service.ts', import.meta.url).href)
    writeFileSync(script, `import { trackingService } from ${module}\n${steps}`)
    const environment = {
      ...process.env,
      APP_ENV: 'localhost',
      VEDOVUD_PLATFORM_PORT: String(backend.port),
      XDG_CONFIG_HOME: folder,
    }
    const child = spawn(process.execPath, [script], {
      env: environment,
      stdio: ['ignore', 'ignore', 'inherit'],
    })
    // An exit event carries the code and then the signal, which is null after a normal end.
    const [, signal] = await once(child, 'exit')
    return signal
  }
  // SIGKILL lets no exit handler run, so only what `persistNow` has already written can survive.
  const killed = await run(
    'first',
    `trackingService.initialize({ getSessionId: () => null })
    for (let n = 0; n < 30; n++) trackingService.track('mail_opened', { n })
    trackingService.persistNow()
    process.kill(process.pid, 'SIGKILL')`,
  )
  expect(killed).toBe('SIGKILL')
  expect(backend.trackedEvents).toHaveLength(0)

  const sessionId = backend.store.of(sessions).open()
  await run(
    'second',
    `trackingService.initialize({ getSessionId: () => ${JSON.stringify(sessionId)} })
    await trackingService.shutdown()`,
  )
  const events = backend.trackedEvents
  // All 30 fit into one batch, and the order is that of the file.
  expect(events.map(event => event.properties.n)).toEqual(Array.from({ length: 30 }, (_, n) => n))
  expect(new Set(events.map(event => event.properties.event_id)).size).toBe(30)
  expect(events[0]).toMatchObject({ properties: { app_env: 'localhost', client_id: expect.any(String) } })
})
