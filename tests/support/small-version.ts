import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

export const writeFiles = (folder: string, files: Readonly<Record<string, string>>) => {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), content, { mode: 0o755 })
  }
}

/**
 * Creates an installed version of the application with as few files as possible. `program` runs when the version is
 * tried.
 */
export const createVersion = (folder: string, version: string, program = '') =>
  writeFiles(folder, {
    node: `#!/bin/sh\nexec '${process.execPath}' "$@"\n`,
    vedovud: `#!/bin/sh\necho ${version}\n`,
    'app/package.json': JSON.stringify({ version }),
    'app/src/launcher/try-start.ts': program,
  })
