// Runs other programs, by path or name. No argument ever goes through a shell.

import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { promisify } from 'node:util'

export type RunOptions = Readonly<{
  timeoutMs?: number
  /** Called while the program runs. */
  onErrorOutput?: () => void
}>

export type ProgramRunner = Readonly<{
  /** Resolves with what the program has printed. Rejects when it cannot start or ends with a failure. */
  run(program: string, words: readonly string[], options?: RunOptions): Promise<string>
  /** Resolves as soon as the program has started. It lives on when the application ends. */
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
