import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { getLogger, initLogger } from '#main/foundation/logger.ts'
import { temporaryFolder } from './temporary-folder.ts'
import { waitFor } from './wait-for.ts'

/**
 * Writes the main log, with all its levels, into a separate file. The returned function reads everything that was
 * logged since.
 */
export const captureLog = (): (() => Promise<string>) => {
  const logsDir = temporaryFolder()
  initLogger({ logsDir, level: 'debug' })
  return () => {
    const lastLine = randomUUID()
    getLogger('main').debug(lastLine)
    return waitFor('the log to be written', () => {
      const text = readFileSync(join(logsDir, 'app.log'), 'utf8')
      return text.includes(lastLine) && text
    })
  }
}
