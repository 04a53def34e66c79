import { spawn, spawnSync } from 'node:child_process'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { connectProtocol } from './connection.ts'
import type { ProtocolSession } from './protocol.ts'

export type BrowserProcess = Readonly<{
  session: ProtocolSession
  /** Settles when the process has ended; helpers that it started may still finish their work. */
  exit: Promise<Readonly<{ code: number | null; lastWords: string }>>
  /** Settles when all of them are gone. Those that take too long are killed. */
  end(): Promise<void>
}>

const END_LIMIT_MS = 3000

const isWindows = process.platform === 'win32'

/**
 * A browser whose pipe breaks ends by itself within a second. So each one gets a pipe, even one that is only to hand
 * an address over to the running browser: none is left when the main process is killed.
 */
export const startBrowserProcess = (
  program: string,
  args: readonly string[],
  hear: (line: string) => void = () => undefined,
): BrowserProcess => {
  const child = spawn(program, ['--remote-debugging-pipe', ...args], {
    env: environmentFor(args),
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // In a group of its own it does not hear Ctrl+C in a terminal: windows end when the application says so.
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
    hear(line)
  })
  const exit = new Promise<Awaited<BrowserProcess['exit']>>(resolve => {
    child.once('error', error => resolve({ code: null, lastWords: error.message }))
    child.once('exit', code => resolve({ code, lastWords }))
  })
  // The helpers hold the other ends of the streams: these close with the last of them.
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
        // The last one has ended in this moment.
      }
    },
  }
}

/**
 * Where the language of the system is not installed, or has ASCII letters alone, the browser's storage crashes again and
 * again on a profile in a folder such as "Zoë", and the windows that wait for it stay empty.
 */
const environmentFor = (args: readonly string[]): NodeJS.ProcessEnv => {
  const isPlain = args.every(arg => /^[ -~]*$/.test(arg))
  if (process.platform !== 'linux' || isPlain || !hasAsciiAlone()) return process.env
  const { LANGUAGE, LC_ALL, LANG } = process.env
  return { ...process.env, LC_ALL: 'C.UTF-8', LANGUAGE: LANGUAGE || LC_ALL || LANG }
}

const hasAsciiAlone = (): boolean =>
  spawnSync('locale', ['charmap'], { encoding: 'utf8' }).stdout?.trim() === 'ANSI_X3.4-1968'
