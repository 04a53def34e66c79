// Runs the measured comparisons, or those whose file name contains the given word.

import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { bringDependencies } from './dependencies.mjs'
import { root, run } from './run.mjs'

const [word = ''] = process.argv.slice(2)

await bringDependencies()
await run('node', ['dev/tasks/build.mjs'])
for (const file of readdirSync(join(root, 'dev/bench')).sort()) {
  if (!file.endsWith('.bench.ts') || !file.includes(word)) continue
  console.log(`\n${file.replace('.bench.ts', '')}`)
  if (await run('node', [`dev/bench/${file}`])) process.exitCode = 1
}
