// The local backend, for as long as the application needs it.

import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { StartFailure } from '#main/foundation/start-failure.ts'

export type Backend = Readonly<{ close(): Promise<void> }>

const PROGRAM = join(import.meta.dirname, '../../local-backend/main.ts')
const END_LIMIT_MS = 5000
/** One that dies again and again would only keep the computer busy. */
const MOST_RESTARTS = 5

/**
 * Uses one that the same user is running already, and leaves that alone. Its own is restarted when it dies: the
 * application would go on without new mail, and another program could take the port.
 */
export const openBackend = async (variables: NodeJS.ProcessEnv): Promise<Backend> => {
  let isWanted = true
  let restarts = 0
  const open = async (): Promise<ChildProcess | undefined> => {
    const program = await start(variables)
    program?.once('exit', () => {
      if (!isWanted || restarts === MOST_RESTARTS) return
      restarts += 1
      latest = open().catch(error => {
        console.error('The local backend has died and does not start again', error)
        return undefined
      })
    })
    return program
  }
  let latest = open()
  await latest
  return {
    async close() {
      isWanted = false
      const program = await latest
      if (program) await end(program)
    },
  }
}

/** Nothing when one is running already. Fails with the key of a message, or with the backend's own sentence. */
const start = async (variables: NodeJS.ProcessEnv): Promise<ChildProcess | undefined> => {
  const program = spawn(process.execPath, [PROGRAM], {
    env: variables,
    // Ctrl+C in a terminal is for the application, which still needs the backend while it quits.
    detached: true,
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  })
  // Unlike "exit", "close" never comes before the last message.
  const [outcome] = await Promise.race([once(program, 'message'), once(program, 'close')])
  if (outcome === 'ready') return program
  if (outcome === 0) return undefined
  if (outcome?.takenPorts) {
    const [first, second] = outcome.takenPorts.map(String)
    throw new StartFailure('main.launcher.portsTaken', { first, second })
  }
  if (outcome?.unusableData)
    throw new StartFailure('main.launcher.dataUnusable', { place: outcome.unusableData }, outcome.reason)
  throw new Error(typeof outcome === 'string' ? outcome : 'main.launcher.backendFailed')
}

const end = async (program: ChildProcess): Promise<void> => {
  if (program.exitCode !== null || program.signalCode !== null) return
  const ended = once(program, 'exit')
  program.kill()
  const timer = setTimeout(() => program.kill('SIGKILL'), END_LIMIT_MS)
  await ended
  clearTimeout(timer)
}
