// Opens the application with sample mail from a local server.

import { bringDebianPackages } from './debian-packages.mjs'
import { bringDependencies } from './dependencies.mjs'
import { run } from './run.mjs'

bringDebianPackages({ isMust: false })
await bringDependencies()
process.exitCode = await run('node', ['dev/tasks/open-sample.ts', ...process.argv.slice(2)])
