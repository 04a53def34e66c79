// The log of this thread. Until `initLogger` has named a folder, lines go to the console.

import type { Log } from '#shared/types/log.ts'

export type LogChannel = 'main' | 'renderer' | 'console'
type LogLevel = keyof Log

const writeToConsole = (level: LogLevel, line: string, error?: unknown): void => {
  if (error === undefined) console[level](line)
  else console[level](line, error)
}

/** Main-process code uses "main"; "renderer" takes the lines of the windows. */
export const getLogger = (_channel: LogChannel): Log => ({
  debug: (line, error) => writeToConsole('debug', line, error),
  info: (line, error) => writeToConsole('info', line, error),
  warn: (line, error) => writeToConsole('warn', line, error),
  error: (line, error) => writeToConsole('error', line, error),
})
