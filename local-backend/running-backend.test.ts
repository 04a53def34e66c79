/*
 * Checks the recognition of a running backend against real processes: a started backend, and small
 * imitation servers that give a fixed answer. The imitations vary either the answer or the system
 * user, so each condition is tested by itself. They take two ports because the check asks the
 * given port and the next one.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { isOwnBackendRunning } from './running-backend.ts'

/**
 * A program that answers every request on two neighbouring ports with its first argument. With a second one, it
 * runs as that user, who may not be allowed to start Node from this folder.
 */
const IMITATION = `
if (process.argv[2]) process.setuid(Number(process.argv[2]))
const { createServer } = require('node:http')
const answer = (_, response) => response.end(process.argv[1])
const listen = () => {
  const first = createServer(answer).listen(0, '127.0.0.1', () => {
    const { port } = first.address()
    const second = createServer(answer).listen(port + 1, '127.0.0.1', () => console.log(port))
    // Another program holds the second port.
    second.on('error', () => first.close(listen))
  })
}
listen()`

/**
 * With --eval, the first extra argument is process.argv[1] in the imitation. The empty environment
 * keeps settings of the test run, such as NODE_OPTIONS, out of it.
 */
const startImitation = async (...args: readonly string[]): Promise<number> => {
  const program = spawn(process.execPath, ['--eval', IMITATION, ...args], {
    cwd: '/',
    env: {},
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  afterUse(() => program.kill())
  // The port is printed only once both servers listen, so the first output also means ready.
  // Number turns the array with one chunk, such as "40123\n", into 40123.
  return Number(await once(program.stdout, 'data'))
}

/**
 * The check compares only `data`, so the status has no influence on the result.
 */
const SIGNED_OUT = JSON.stringify({ status: 1, data: { is_login: false } })
/**
 * Only root may switch to another user with setuid. On Windows getuid does not exist, and the
 * result is false.
 */
const isRoot = process.getuid?.() === 0

test('recognises a local backend of the same user, but no other program and no free port', async () => {
  const { port, close } = await startBackend({ messagesPerMailbox: 0 })
  expect(await isOwnBackendRunning(port)).toBe(true)
  expect(await isOwnBackendRunning(await startImitation('Hello'))).toBe(false)
  expect(await isOwnBackendRunning(await startImitation(SIGNED_OUT))).toBe(true)
  await close()
  // After closing, nobody accepts the connection, and the failed request counts as false.
  expect(await isOwnBackendRunning(port)).toBe(false)
})

test.runIf(isRoot)("refuses another system user's program that answers like a backend", async () => {
  const otherUser = '65534'
  expect(await isOwnBackendRunning(await startImitation(SIGNED_OUT, otherUser))).toBe(false)
})
