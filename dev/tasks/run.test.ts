/*
 * Starts a real task in a child process, interrupts it during its first program, and uses a marker
 * file to show that the second one was not started.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'

test.for(['SIGINT', 'SIGTERM'] as const)('a task that gets %s starts no further program', async signal => {
  const file = join(temporaryFolder(), 'started')
  const script = `
    const { run } = await import(${JSON.stringify(new URL('run.mjs', import.meta.url))})
    await run('sh', ['-c', 'echo running; exec sleep 60'])
    await run('touch', [${JSON.stringify(file)}])`
  // `detached` makes the task lead its own process group, so the negative pid below reaches the
  // task and its `sh` but not the test runner.
  const task = spawn(process.execPath, ['--input-type=module', '--eval', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
    detached: true,
  })
  const ended = once(task, 'close')
  await once(task.stdout, 'data')
  // Sends the signal to every program of the task, as a terminal does.
  process.kill(-(task.pid as number), signal)
  expect(await ended).toEqual([1, null])
  expect(existsSync(file)).toBe(false)
})
