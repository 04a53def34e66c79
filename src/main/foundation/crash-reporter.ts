// Sends reports on crashes and errors to the makers, if an address for them is configured. Reports name the build and
// the place in the code, never a person. Windows forward their reports, so nothing else sends any.

import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Log } from '#shared/types/log.ts'
import { envProvider } from './env-provider.ts'
import { redactText } from './http/redact-url.ts'
import { sendRequest } from './http/transport.ts'
import { getLogger } from './logger.ts'

export type CrashEvent = Readonly<{
  /** Only a share of the traces, which measure times, is sent. */
  kind: 'crash' | 'error' | 'trace'
  process: 'main' | 'page'
  name: string
  message: string
  stack?: string | undefined
}>

type Reporter = Readonly<{ address: string; traceSampleRate: number; log: Log }>

const DEFAULT_TRACE_SAMPLE_RATE = 0.1
const SEND_TIMEOUT_MS = 15_000
/** Keeps the report of a process that dies of an error and has no time to send it. The next process sends it. */
const UNSENT_FILE = 'crash-report.json'

let reporter: Reporter | undefined

export const initCrashReporter = (log: Log = getLogger('main')): void => {
  const { VEDOVUD_CRASH_ADDRESS: address, VEDOVUD_CRASH_TRACE_RATE: rate } = process.env
  if (!address) {
    log.info('[CrashReporter] Disabled, no address configured')
    return
  }
  try {
    const traceSampleRate = rate && Number.isFinite(Number(rate)) ? Number(rate) : DEFAULT_TRACE_SAMPLE_RATE
    reporter = { address: new URL(address).href, traceSampleRate, log }
    process.on('uncaughtExceptionMonitor', keepForNextStart)
    void sendUnsent(reporter)
    log.info('[CrashReporter] Initialized', { environment: envProvider.environmentName })
  } catch (error) {
    log.error('[CrashReporter] init failed', error)
  }
}

export const takesCrashReports = (): boolean => reporter !== undefined

/** Does nothing if no address is configured. */
export const reportCrash = async (event: CrashEvent): Promise<void> => {
  if (!reporter || (event.kind === 'trace' && Math.random() >= reporter.traceSampleRate)) return
  await send(reporter, reportOf(event))
}

const reportOf = ({ kind, process: origin, name, message, stack = '' }: CrashEvent): string =>
  JSON.stringify({
    release: `${envProvider.appName}@${envProvider.appVersion}`,
    environment: envProvider.environmentName,
    tags: { channel: envProvider.channelName, arch: envProvider.arch },
    at: new Date().toISOString(),
    kind,
    process: origin,
    name,
    message: redactText(hideHomePath(message)),
    frames: framesOf(stack),
  })

/** Removes the path of the home folder, which can name the user. Module paths are written as addresses. */
const hideHomePath = (text: string): string =>
  text.replaceAll(pathToFileURL(envProvider.homePath).href, '~').replaceAll(envProvider.homePath, '~')

/** Returns the frames of a stack without the message before them. */
const framesOf = (stack: string): readonly string[] =>
  hideHomePath(stack)
    .split('\n')
    .map(line => line.trim())
    .filter(line => line.startsWith('at '))

const unsentPath = (): string => join(envProvider.userDataPath, UNSENT_FILE)

const keepForNextStart = (thrown: unknown): void => {
  try {
    const { name, message, stack } = thrown instanceof Error ? thrown : new Error(String(thrown))
    writeFileSync(unsentPath(), reportOf({ kind: 'crash', process: 'main', name, message, stack }))
  } catch (error) {
    reporter?.log.error('[CrashReporter] report not kept', error)
  }
}

const sendUnsent = async (to: Reporter): Promise<void> => {
  try {
    const report = readFileSync(unsentPath(), 'utf8')
    if (await send(to, report)) rmSync(unsentPath())
  } catch (error) {
    const isMissing = error instanceof Error && 'code' in error && error.code === 'ENOENT'
    if (!isMissing) to.log.warn('[CrashReporter] report of the last crash not sent', error)
  }
}

const send = async ({ address, log }: Reporter, report: string): Promise<boolean> => {
  try {
    const answer = await sendRequest(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: report,
      signal: AbortSignal.timeout(SEND_TIMEOUT_MS),
    })
    await answer.body?.cancel()
    if (!answer.ok) log.warn('[CrashReporter] report refused', { status: answer.status })
    return answer.ok
  } catch (error) {
    log.warn('[CrashReporter] report not sent', error)
    return false
  }
}
