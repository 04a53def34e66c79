// Repairs what can be repaired automatically: the order of messages, format and lint.

import { installDependencies } from './dependencies.mjs'
import { run } from './run.mjs'

await installDependencies()
const sortingFailed = await run('node', ['dev/tasks/sort-messages.ts'])
const formattingFailed = await run('biome', ['check', '--write', '.'])
process.exitCode = sortingFailed || formattingFailed
