// Creates the archive that users install, and its feed file.

import { bringDependencies } from './dependencies.mjs'
import { giveUp, run } from './run.mjs'

if (process.platform !== 'linux') giveUp('Only Linux has an installable form, and only Linux can make it.')
await bringDependencies()
process.exitCode = await run('node', ['dev/tasks/make-release.ts'])
