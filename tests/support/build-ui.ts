import { execFileSync } from 'node:child_process'
import { join } from 'node:path'

/** Builds the UI before the end-to-end tests, so that they test the current sources. */
export default (): void => {
  execFileSync(process.execPath, [join(import.meta.dirname, '../../dev/tasks/build.mjs')], {
    stdio: 'inherit',
  })
}
