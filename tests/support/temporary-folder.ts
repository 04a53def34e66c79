import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterUse } from './after-use.ts'

/** Creates an empty folder that is deleted after the test. */
export const temporaryFolder = (): string => {
  const folder = mkdtempSync(join(tmpdir(), 'vedovud-'))
  afterUse(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  return folder
}
