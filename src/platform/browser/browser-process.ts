import { spawn, spawnSync } from 'node:child_process'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { connectProtocol } from './connection.ts'
import type { ProtocolSession } from './protocol.ts'

export type BrowserProcess = Readonly<{
  session: ProtocolSession
  /** Resolves when the process has ended; helpers that it started may still finish their work. */
  exit: Promise<Readonly<{ code: number | null; lastWords: string }>>
  /** Resolves when the process and all its helpers have ended. Those that take too long are killed. */
  end(): Promise<void>
}>

const END_LIMIT_MS = 3000

const isWindows = process.platform === 'win32'

/**
 * Starts a browser process with a debugging pipe. A browser whose pipe breaks ends by itself within a second. So each
 * one gets a pipe, even one that only hands an address over to the running browser: none is left when the main process
 * is killed.
 */
export const startBrowserProcess = (
  program: string,
  args: readonly string[],
  onLine: (line: string) => void = () => undefined,
): BrowserProcess => {
  const child = spawn(program, ['--remote-debugging-pipe', ...args], {
    env: environmentFor(args),
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // In a process group of its own it receives no Ctrl+C from a terminal: the application decides when its windows
    // end.
    detached: !isWindows,
  })
  const [, , words, toBrowser, fromBrowser] = child.stdio as unknown as [
    null,
    null,
    Readable,
    Writable,
    Readable,
  ]
  let lastWords = ''
  createInterface(words).on('line', line => {
    lastWords = line
    onLine(line)
  })
  const exit = new Promise<Awaited<BrowserProcess['exit']>>(resolve => {
    child.once('error', error => resolve({ code: null, lastWords: error.message }))
    child.once('exit', code => resolve({ code, lastWords }))
  })
  // The helpers hold the other ends of the streams, which close with the last of them.
  const gone = new Promise<void>(resolve => {
    child.once('error', () => resolve())
    child.once('close', () => resolve())
  })
  return {
    session: connectProtocol(toBrowser, fromBrowser),
    exit,
    async end() {
      const isGone = gone.then(() => true)
      if (await Promise.race([isGone, delay(END_LIMIT_MS, false, { ref: false })])) return
      try {
        if (isWindows) child.kill()
        else process.kill(-(child.pid as number), 'SIGKILL')
      } catch {
        // The last one has ended just now.
      }
    },
  }
}

/**
 * Returns the variables for the browser. If the system's language is not installed, or has only ASCII letters, the
 * browser's storage crashes again and again on a profile in a folder such as "Zoë", and the windows that wait for it
 * stay empty.
 */
const environmentFor = (args: readonly string[]): NodeJS.ProcessEnv => {
  const isPlain = args.every(arg => /^[ -~]*$/.test(arg))
  if (process.platform !== 'linux' || isPlain || !hasAsciiAlone()) return process.env
  const { LANGUAGE, LC_ALL, LANG } = process.env
  return { ...process.env, LC_ALL: 'C.UTF-8', LANGUAGE: LANGUAGE || LC_ALL || LANG }
}

const hasAsciiAlone = (): boolean =>
  spawnSync('locale', ['charmap'], { encoding: 'utf8' }).stdout?.trim() === 'ANSI_X3.4-1968'
