// Checks the code and runs all tests. Arguments go to Vitest, such as a part of a file's path.

import { installDebianPackages } from './debian-packages.mjs'
import { installDependencies } from './dependencies.mjs'
import { run } from './run.mjs'

installDebianPackages({ isMust: true })
await installDependencies()
const checksFailed = await run('node', ['dev/tasks/check.mjs'])
const testsFailed = await run('vitest', ['run', ...process.argv.slice(2)])
if (checksFailed) console.error('\nThe checks have found faults. They are listed above the tests.')
process.exitCode = checksFailed || testsFailed
