import type { Log, LogWriter } from '#shared/types/log.ts'
import { getLogger } from './logger.ts'

/** Returns a log whose lines begin with the name of a service, such as "[MailService]". */
export const taggedLog = (tag: string, log: Log = getLogger('main')): Log => {
  const writer =
    (level: keyof Log): LogWriter =>
    (line, ...details) =>
      log[level](`${tag} ${line}`, ...details)
  return { debug: writer('debug'), info: writer('info'), warn: writer('warn'), error: writer('error') }
}
