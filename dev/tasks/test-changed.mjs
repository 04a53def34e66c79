// Runs the tests that import a file with uncommitted changes, directly or through others. What a test starts as a
// process or thread of its own is not followed, so `npm test` has the last word.

import { bringDebianPackages } from './debian-packages.mjs'
import { bringDependencies } from './dependencies.mjs'
import { run } from './run.mjs'

bringDebianPackages({ isMust: true })
await bringDependencies()
process.exitCode = await run('vitest', ['run', ...process.argv.slice(2), '--passWithNoTests', '--changed'])
