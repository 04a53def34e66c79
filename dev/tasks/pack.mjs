// Creates the archive that users install, and its feed file.

import { installDependencies } from './dependencies.mjs'
import { giveUp, run } from './run.mjs'

if (process.platform !== 'linux')
  giveUp('The installable archive is only for Linux, and can only be created there.')
await installDependencies()
process.exitCode = await run('node', ['dev/tasks/make-release.ts'])
