import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { connectProtocol } from './connection.ts'
import type { ProtocolSession } from './protocol.ts'

export type BrowserProcess = Readonly<{
  session: ProtocolSession
  /** Settles when the process is gone. */
  exit: Promise<Readonly<{ code: number | null; lastWords: string }>>
  /** Settles when it and all processes that it started are gone. Those that stay on are killed. */
  end(): Promise<void>
}>

const isWindows = process.platform === 'win32'

/**
 * A browser whose pipe breaks ends by itself within a second. So each one gets a pipe, even one that is only to hand
 * an address over to the running browser: none is left when the main process is killed.
 */
export const startBrowserProcess = (program: string, args: readonly string[]): BrowserProcess => {
  const child = spawn(program, ['--remote-debugging-pipe', ...args], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // In a group of its own it does not hear Ctrl+C in a terminal: windows end when the application says so.
    detached: !isWindows,
  })
  let lastWords = ''
  child.stderr?.on('data', (chunk: Buffer) => {
    lastWords = `${lastWords}${chunk}`.slice(-4000)
  })
  const exit = new Promise<Awaited<BrowserProcess['exit']>>(resolve => {
    child.once('error', error => resolve({ code: null, lastWords: error.message }))
    child.once('exit', code => resolve({ code, lastWords: lastWords.trim().split('\n').slice(-2).join(' ') }))
  })
  const endGroup = async (): Promise<void> => {
    const patience = AbortSignal.timeout(3000)
    while (killGroup(child, 0) && !patience.aborted) await delay(20)
    killGroup(child, 'SIGKILL')
    await exit
  }
  // Once only, and at once after its exit: later the number of the group may belong to others.
  let ending: Promise<void> | undefined
  const end = (): Promise<void> => {
    ending ??= endGroup()
    return ending
  }
  void exit.then(end)

  return {
    session: connectProtocol(child.stdio[3] as Writable, child.stdio[4] as Readable),
    exit,
    end,
  }
}

/** Signal 0 only asks whether there is still one of them. */
const killGroup = ({ pid, exitCode, signalCode }: ChildProcess, signal: NodeJS.Signals | 0): boolean => {
  if (pid === undefined) return false
  if (isWindows && (exitCode !== null || signalCode !== null)) return false
  try {
    return process.kill(isWindows ? pid : -pid, signal)
  } catch {
    return false
  }
}
