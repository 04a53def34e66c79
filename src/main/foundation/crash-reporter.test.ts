/*
 * Starts the reporter in real child processes, because a crash has to end the process and the next
 * start has to find what it left. The runs share one data folder, and a local backend answers with
 * planned faults and records the requests.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'

/**
 * The space and the ë are escaped in a file address, so the plain path and the address differ and
 * both must be replaced.
 */
const HOME = '/home/Zoë Ash'

const run = async (folder: string, address: string, program: string) => {
  // The data folder is set before the reporter starts, since the reporter looks there at once for
  // an unsent report.
  const start = `
    const { applyUserDataOverride } = await import('#main/foundation/start-overrides.ts')
    applyUserDataOverride()
    const { initCrashReporter, reportCrash } = await import('#main/foundation/crash-reporter.ts')
    initCrashReporter()`
  // With a rate of 0, `Math.random() >= 0` holds for every draw, so no trace is sent.
  const variables = {
    HOME,
    VEDOVUD_USER_DATA_DIR: folder,
    VEDOVUD_CRASH_ADDRESS: address,
    VEDOVUD_CRASH_TRACE_RATE: '0',
  }
  const child = spawn(process.execPath, ['--input-type=module', '-e', `${start}\n${program}`], {
    env: { ...process.env, ...variables },
  })
  const [printed, [exitCode]] = await Promise.all([text(child.stdout), once(child, 'close')])
  return { exitCode, printed }
}

test('a crash is reported at the next start with a network, without names and secrets', async () => {
  const { origins, requests, faults } = await startBackend()
  const folder = temporaryFolder()
  const address = `${origins.default}/reports`
  const unsent = join(folder, 'crash-report.json')
  // The first request is refused, and the two after it are accepted.
  faults.plan('POST /reports', { answer: { status: 503 } })
  faults.plan('POST /reports', { answer: { status: 200 } }, 2)

  // Thrown from a timer, so it reaches the process as an uncaught exception.
  const crash = `const error = new Error('no answer for token=abc123 of anna@viriroro.example in ${HOME}/mail')
    error.stack = 'Error\\n at first (${HOME}/a.js)\\n at second (${pathToFileURL(HOME)}/b.js)'
    setTimeout(() => { throw error })`
  expect((await run(folder, address, crash)).exitCode).toBe(1)
  // Sends the kept report and gets the 503, so the file must stay.
  await run(folder, address, '')
  expect(existsSync(unsent)).toBe(true)
  const ofPage = (kind: string) => JSON.stringify({ kind, process: 'page', name: 'TypeError', message: 'x' })
  // This run sends the kept report again and the error, but not the trace.
  await run(folder, address, `await reportCrash(${ofPage('trace')}); await reportCrash(${ofPage('error')})`)
  expect(existsSync(unsent)).toBe(false)

  const [refused, ...taken] = requests.to('POST /reports').map(request => request.json())
  // The two may arrive in either order, hence the checks by content.
  expect(taken).toHaveLength(2)
  expect(taken).toContainEqual(refused)
  expect(taken).toContainEqual(expect.objectContaining({ kind: 'error', process: 'page' }))
  expect(refused).toMatchObject({
    release: expect.stringMatching(/^Vedovud@\d/),
    environment: 'production',
    tags: { arch: process.arch },
    kind: 'crash',
    name: 'Error',
    message: 'no answer for token=… of … in ~/mail',
    frames: ['at first (~/a.js)', 'at second (~/b.js)'],
  })
})

test('without a usable address the application starts all the same', async () => {
  const folder = temporaryFolder()
  const started = `await reportCrash({ kind: 'error' }); console.log('started')`
  expect((await run(folder, '', started)).printed).toMatch(/Disabled.*\n.*started/)
  // Here `new URL` throws, which the start catches, and `reportCrash` then does nothing.
  expect((await run(folder, 'no address', started)).printed).toContain('started')
})
