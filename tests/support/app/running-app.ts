import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright'
import { messageOf } from '#shared/outside-values.ts'
import { freePort } from '../free-port.ts'
import { waitFor } from '../wait-for.ts'

/** One process of the application with its windows, from start to end. */
export type RunningApp = Readonly<{
  processId: number
  /** The open windows, the oldest first. */
  windows(): readonly Page[]
  /** Connects again. Playwright loses a page that has crashed, even after the application has reloaded it. */
  reconnect(): Promise<void>
  /** Returns what the application has written to the terminal so far. */
  output(): string
  /** Resolves with the exit code when the process ends, or with null if it was killed. */
  exitCode: Promise<number | null>
  /** Asks the application to end, and waits until its browser is gone too. */
  quit(): Promise<void>
  /** Kills the application, and waits until its browser is gone too. */
  kill(): Promise<void>
}>

const ENTRY = join(import.meta.dirname, '../../../src/main/main.mjs')
const START_LIMIT_MS = 60_000
const QUIT_LIMIT_MS = 30_000
const FIRST_RELOAD_LIMIT_MS = 500
const SCRIPT_LIMIT_MS = 60_000
/** The limit for one action, long enough for a busy machine. */
const ACTION_LIMIT_MS = 60_000

/**
 * Gives scripts in the page a time limit with a clear error. Otherwise Playwright would wait for them until the test
 * times out.
 */
const limitScripts = (page: Page): void => {
  const evaluate = page.evaluate.bind(page) as (...call: readonly unknown[]) => Promise<unknown>
  const evaluateInTime = async (...call: readonly unknown[]) => {
    const tooLate = new Error(`No answer within ${SCRIPT_LIMIT_MS / 1000} s from the page to ${call[0]}`)
    const { promise, reject } = Promise.withResolvers<never>()
    const timer = setTimeout(reject, SCRIPT_LIMIT_MS, tooLate)
    try {
      return await Promise.race([evaluate(...call), promise])
    } finally {
      clearTimeout(timer)
    }
  }
  Object.assign(page, { evaluate: evaluateInTime })
}

const startProcess = async (environment: NodeJS.ProcessEnv, entry: string) => {
  const port = await freePort()
  const browserAddress = `http://127.0.0.1:${port}`
  // `setpriv` makes the program end with this process, also when this one is killed.
  const child = spawn('setpriv', ['--pdeathsig', 'TERM', process.execPath, entry], {
    env: { ...environment, VEDOVUD_HEADLESS: '1', VEDOVUD_DEBUG_PORT: String(port) },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const exitCode = once(child, 'exit').then(([code]) => code as number | null)
  let output = ''
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding('utf8').on('data', text => {
      output += text
    })

  const browserGone = async (): Promise<void> => {
    await waitFor("the application's browser to end", () =>
      fetch(browserAddress).then(
        () => false,
        () => true,
      ),
    )
  }
  const kill = async () => {
    child.kill('SIGKILL')
    await exitCode
    await browserGone()
  }
  return { child, browserAddress, exitCode, output: () => output, browserGone, kill }
}

/** Starts the application, and kills it as soon as `due` resolves. */
export const killStartingApp = async (
  environment: NodeJS.ProcessEnv,
  due: () => Promise<unknown>,
): Promise<void> => {
  const { kill } = await startProcess(environment, ENTRY)
  await due()
  await kill()
}

/** Starts the application without a visible window and waits for its first page. */
export const runApp = async (environment: NodeJS.ProcessEnv, entry = ENTRY): Promise<RunningApp> => {
  const started = await startProcess(environment, entry)
  const { child, browserAddress, exitCode, output, browserGone, kill } = started
  const quit = async () => {
    child.kill()
    const hasEnded = exitCode.then(() => true)
    if (await Promise.race([hasEnded, pause(QUIT_LIMIT_MS, false, { ref: false })])) return browserGone()
    await kill()
    throw new Error(`The application did not quit within ${QUIT_LIMIT_MS / 1000} s:\n${output()}`)
  }

  let browser: Browser | undefined
  // Leaves out empty windows, which the application has not told yet what to show.
  const windows = () =>
    (browser?.contexts() ?? [])
      .flatMap(context => context.pages())
      .filter(page => /^(https|file):/.test(page.url()))
  const connect = async (windowLimitMs = START_LIMIT_MS) => {
    await browser?.close()
    // Without `noDefaults` Playwright would handle the window's downloads, unless the application claims them later.
    const isThere = () => chromium.connectOverCDP(browserAddress, { noDefaults: true })
    browser = await waitFor("the application's browser", isThere, START_LIMIT_MS)
    for (const context of browser.contexts()) {
      context.setDefaultTimeout(ACTION_LIMIT_MS)
      for (const page of context.pages()) limitScripts(page)
      context.on('page', limitScripts)
    }
    // A page has its address before its scripts have the bridge.
    const isReady = () => windows()[0]?.evaluate("'vedovudBridge' in globalThis")
    await waitFor('the first window', isReady, windowLimitMs)
  }
  const reconnect = async () => {
    // Connects again if no page answers, because a connection never sees pages that had crashed before. The limit
    // grows, because on a busy machine a reloaded page takes longer.
    let limitMs = FIRST_RELOAD_LIMIT_MS / 2
    const connectAnew = () => {
      limitMs *= 2
      return connect(limitMs).then(() => true)
    }
    await waitFor('the page to be back', connectAnew, START_LIMIT_MS)
  }
  const endedEarly = exitCode.then(code => {
    throw new Error(`It ended with code ${code}`)
  })
  try {
    // The application reloads a first page that takes too long, and this connection may not see the new one.
    await Promise.race([connect().catch(reconnect), endedEarly])
  } catch (error) {
    // Waits for the complete end, after which the last output has arrived.
    await kill()
    throw new Error(`The application did not start: ${messageOf(error)}\n${output()}`, { cause: error })
  }
  return { processId: child.pid as number, windows, reconnect, output, exitCode, quit, kill }
}
