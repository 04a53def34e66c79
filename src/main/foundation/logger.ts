// The log of the main thread. Lines of the application and everything printed on the console go to "app.log", and lines
// of the windows to "renderer.log". Lines from before `initLogger` are kept, and written later.

import { join } from 'node:path'
import { format } from 'node:util'
import { appFacts } from '#platform/process/app-facts.ts'
import { type LogEntry, type LogFile, type LogLevel, openLogFile } from '#platform/process/log-files.ts'
import { describeError, toLogLine } from '#shared/log-line.ts'
import { maskPrivateWords } from '#shared/telemetry/private-words.ts'
import type { Log, LogWriter } from '#shared/types/log.ts'

export type LogChannel = 'main' | 'renderer' | 'console'

export type LoggerOptions = Readonly<{
  logsDir?: string
  /** "debug", "info", "warn" or "error". Anything else counts as "info". */
  level?: string
  appInfo?: Readonly<{ name?: string; version?: string; platform?: string }>
}>

type Entry = LogEntry & Readonly<{ channel: LogChannel }>
type Configuration = Readonly<{ logsDir: string; level: LogLevel; files: LogFiles }>
type LogFiles = Readonly<{ app: LogFile; renderer: LogFile }>

const LEVELS: readonly LogLevel[] = ['debug', 'info', 'warn', 'error']
const DEFAULT_LEVEL: LogLevel = 'info'
const MAXIMUM_EARLY_ENTRIES = 1000

let configuration: Configuration | undefined
let earlyEntries: Entry[] = []
const terminal = { debug: console.debug, info: console.info, warn: console.warn, error: console.error }

/** Code of the main process uses the channel "main". */
export const getLogger = (channel: LogChannel): Log => {
  const writer =
    (level: LogLevel): LogWriter =>
    (line, ...details) => {
      if (isLogged(level)) record({ level, channel, text: toLogLine(line, ...details) })
    }
  return { debug: writer('debug'), info: writer('info'), warn: writer('warn'), error: writer('error') }
}

/** Opens the log files. When it is called again with the same folder and level, it only logs the start. */
export const initLogger = ({ logsDir = appFacts.logsFolder, level, appInfo }: LoggerOptions = {}): void => {
  const log = getLogger('main')
  const resolvedLevel = LEVELS.find(known => known === level) ?? DEFAULT_LEVEL
  const { name = 'Vedovud', version = '0.0.0', platform } = appInfo ?? {}
  const started = `[Logger] App started${appInfo ? ` name:${name} version:${version}` : ''}`
  if (configuration?.logsDir === logsDir && configuration.level === resolvedLevel) {
    if (appInfo) log.info(started)
    return
  }
  configure(logsDir, resolvedLevel)
  console.info(`[Logger] Logs dir logs_dir:${logsDir} level:${resolvedLevel}`)
  log.info(started, { level: resolvedLevel })
  if (platform) log.info('[Logger] Platform', { platform })
}

/** Lets callers skip lines that are expensive to build. */
export const isLogged = (level: LogLevel): boolean =>
  LEVELS.indexOf(level) >= LEVELS.indexOf(configuration?.level ?? DEFAULT_LEVEL)

const record = ({ text: given, ...source }: Entry): void => {
  const { level, channel } = source
  if (!isLogged(level)) return
  const text = maskPrivateWords(given)
  const entry = { ...source, text }
  if (configuration) fileOf(channel, configuration.files).write(entry)
  else if (earlyEntries.length < MAXIMUM_EARLY_ENTRIES) earlyEntries.push({ ...entry, at: new Date() })
  // Not printed by a packaged application: a launcher can write its output to a file, and each line would wait for the
  // disk.
  if (!appFacts.isPackaged && channel !== 'renderer') terminal[level](text)
}

const fileOf = (channel: LogChannel, files: LogFiles): LogFile =>
  channel === 'renderer' ? files.renderer : files.app

const configure = (logsDir: string, level: LogLevel): void => {
  const previous = configuration
  const open = (name: string) => openLogFile({ path: join(logsDir, name), rotates: true })
  const files =
    previous?.logsDir === logsDir ? previous.files : { app: open('app.log'), renderer: open('renderer.log') }
  configuration = { logsDir, level, files }
  if (previous && previous.files !== files) {
    void previous.files.app.close()
    void previous.files.renderer.close()
  }
  for (const entry of earlyEntries) fileOf(entry.channel, files).write(entry)
  earlyEntries = []
  takeOverConsole()
}

const takeOverConsole = (): void => {
  const printer =
    (level: LogLevel) =>
    (...words: unknown[]) =>
      record({ level, channel: 'console', text: format(...words.map(omitProperties)) })
  Object.assign(console, {
    debug: printer('debug'),
    log: printer('info'),
    info: printer('info'),
    warn: printer('warn'),
    error: printer('error'),
  })
}

/** Leaves out an error's own properties, which can contain addresses with secrets. Its message and stack do not. */
const omitProperties = (word: unknown): unknown => (word instanceof Error ? describeError(word) : word)
