// The log of a window: its lines show in the developer console, and the main process keeps them in a file.

import type { LogRecord } from '#shared/types/log-record.ts'
import { callMain } from './bridge.ts'

type Level = LogRecord['level']
type Write = (...args: readonly unknown[]) => void

/** The first argument is the line: "[Topic] event words key:value". An error may follow it. */
export type Logger = Readonly<Record<'debug' | Level, Write>>

const MAX_MESSAGE_LENGTH = 1024
const MAX_STACK_LINES = 5

export const getLogger = (name: string): Logger => {
  const tag = `[${name}]`
  const writer =
    (level: Level): Write =>
    (...args) => {
      console[level](...args)
      forwardToMain({ level, tag, message: formatMessage(args) })
    }
  return { debug() {}, info: writer('info'), warn: writer('warn'), error: writer('error') }
}

/** Sends a line without waiting. A failure is ignored: a line about it would fail too. */
const forwardToMain = (record: LogRecord): void => {
  void callMain(main => main.log?.forward(record))
}

export const formatMessage = (args: readonly unknown[]): string =>
  args.map(textOfArgument).join(' ').slice(0, MAX_MESSAGE_LENGTH)

const textOfArgument = (value: unknown): string => {
  if (value instanceof Error) return textOfError(value)
  if (typeof value !== 'object' || value === null) return String(value)
  try {
    return JSON.stringify(value)
  } catch {
    return '<unserializable>'
  }
}

const textOfError = ({ name, message, stack }: Error): string => {
  const text = `name:${name} message:${message}`
  if (!stack) return text
  const lines = stack.split('\n', MAX_STACK_LINES).map(line => line.trim())
  return `${text} stack:${lines.join(' | ')}`
}

const SWEEP_FROM_KEYS = 256

type Repeats = Readonly<{ writtenAt: number; suppressed: number }>

/** Writes equal lines once in a while; the next one that is written tells how many were left out. */
export const makeThrottled = (logger: Logger, windowMs = 5000): Logger => {
  const repeatsByLine = new Map<string, Repeats>()

  const writer =
    (level: Level): Write =>
    (...args) => {
      const [line, ...others] = args
      const now = Date.now()
      const key = `${level}:${line === undefined ? '' : String(line)}`
      const repeats = repeatsByLine.get(key)
      if (repeats && now - repeats.writtenAt < windowMs) {
        repeatsByLine.set(key, { ...repeats, suppressed: repeats.suppressed + 1 })
        return
      }
      repeatsByLine.set(key, { writtenAt: now, suppressed: 0 })
      if (repeatsByLine.size >= SWEEP_FROM_KEYS) {
        for (const [known, { writtenAt }] of repeatsByLine)
          if (now - writtenAt > 4 * windowMs) repeatsByLine.delete(known)
      }
      if (repeats?.suppressed && typeof line === 'string')
        logger[level](`${line} suppressed:${repeats.suppressed}`, ...others)
      else logger[level](...args)
    }
  return { debug() {}, info: writer('info'), warn: writer('warn'), error: writer('error') }
}
