import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterUse } from './after-use.ts'

/** An empty folder that goes away with the test. */
export const temporaryFolder = (): string => {
  const folder = mkdtempSync(join(tmpdir(), 'vedovud-'))
  afterUse(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  return folder
}
