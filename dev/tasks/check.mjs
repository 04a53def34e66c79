// Runs all checks, or those whose name contains one of the given words: `npm run check -- types`

import { installDependencies } from './dependencies.mjs'
import { run } from './run.mjs'

await installDependencies()
// The checks run in a new process, because this one may have started on an older Node of the machine.
process.exitCode = await run('node', ['dev/tasks/run-checks.mjs', ...process.argv.slice(2)])
