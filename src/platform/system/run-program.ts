// Other programs, by path or name. No argument ever passes a command interpreter.

import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { promisify } from 'node:util'

export type RunOptions = Readonly<{
  timeoutMs?: number
  /** Called while the program runs. */
  onErrorOutput?: () => void
}>

export type ProgramRunner = Readonly<{
  /** Settles with what it has printed. Rejects when it cannot start or ends with a failure. */
  run(program: string, words: readonly string[], options?: RunOptions): Promise<string>
  /** Settles as soon as it has started. It lives on when the application ends. */
  start(program: string, words: readonly string[]): Promise<void>
}>

export const programRunner: ProgramRunner = {
  run: async (program, words, { timeoutMs = 0, onErrorOutput } = {}) => {
    const running = promisify(execFile)(program, words, { timeout: timeoutMs })
    if (onErrorOutput) running.child.stderr?.on('data', onErrorOutput)
    return (await running).stdout
  },
  start: async (program, words) => {
    const child = spawn(program, words, { detached: true, stdio: 'ignore' })
    await once(child, 'spawn')
    child.unref()
  },
}
