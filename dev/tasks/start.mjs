// Opens the application with sample mail from a local server.

import { installDebianPackages } from './debian-packages.mjs'
import { installDependencies } from './dependencies.mjs'
import { run } from './run.mjs'

installDebianPackages({ isMust: false })
await installDependencies()
process.exitCode = await run('node', ['dev/tasks/open-sample.ts', ...process.argv.slice(2)])
