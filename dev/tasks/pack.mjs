// Creates the archive that users install, and its feed file.

import { installDependencies } from './dependencies.mjs'
import { giveUp, run } from './run.mjs'

if (process.platform !== 'linux') giveUp('Only Linux has an installable form, and only Linux can make it.')
await installDependencies()
process.exitCode = await run('node', ['dev/tasks/make-release.ts'])
