import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { temporaryFolder } from '../temporary-folder.ts'

/** Writes a script that starts the browser with a beeping microphone. Returns the value for `VEDOVUD_BROWSER`. */
export const writeBeepingBrowser = (): string => {
  const script = join(temporaryFolder(), 'browser.sh')
  writeFileSync(script, `#!/bin/sh\nexec '${findBrowser()}' --use-fake-device-for-media-stream "$@"`, {
    mode: 0o755,
  })
  return script
}
