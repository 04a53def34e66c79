// Runs all checks, or those whose name holds one of the given words: `npm run check -- types`

import { bringDependencies } from './dependencies.mjs'
import { run } from './run.mjs'

await bringDependencies()
// A process of its own, because this one may have started on the machine's older Node.
process.exitCode = await run('node', ['dev/tasks/run-checks.mjs', ...process.argv.slice(2)])
