import type { Log, LogWriter } from '#shared/types/log.ts'
import { getLogger } from './logger.ts'

/** Begins each line with the name of the service that writes it, such as "[MailService]". */
export const taggedLog = (tag: string, log: Log = getLogger('main')): Log => {
  const writer =
    (level: keyof Log): LogWriter =>
    (line, ...details) =>
      log[level](`${tag} ${line}`, ...details)
  return { debug: writer('debug'), info: writer('info'), warn: writer('warn'), error: writer('error') }
}
