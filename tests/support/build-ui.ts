import { execFileSync } from 'node:child_process'
import { join } from 'node:path'

/** The application under test shows the UI as its sources are now. */
export default (): void => {
  execFileSync(process.execPath, [join(import.meta.dirname, '../../dev/tasks/build.mjs')], {
    stdio: 'inherit',
  })
}
