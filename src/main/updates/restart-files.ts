// Small files in which one start of the application tells the next what became of an update.

import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { toJsonText, writeJsonTextSync } from '#main/foundation/deferred-json.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { recordOf } from '#shared/outside-values.ts'

export const DAY_MS = 86_400_000

/** All operations are synchronous, because the process may be about to end. */
export const restartFile = (name: string) => {
  const path = () => join(appFacts.userDataFolder, name)
  return {
    /** Undefined when there is no file. */
    read(): string | undefined {
      try {
        return readFileSync(path(), 'utf8')
      } catch (error) {
        if (recordOf(error).code === 'ENOENT') return undefined
        throw error
      }
    },
    write: (content: unknown) => writeJsonTextSync(path(), toJsonText(content)),
    remove: () => rmSync(path(), { force: true }),
  }
}

/** Returns the age in days, with two decimals. */
export const ageInDays = (sinceMs: number, nowMs: number): number =>
  Math.round(((nowMs - sinceMs) / DAY_MS) * 100) / 100
