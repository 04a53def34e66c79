// Runs the measured comparisons that tell how the application fares, or all whose file name contains the given word.

import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { bringDependencies } from './dependencies.mjs'
import { root, run } from './run.mjs'

const FIGURES = ['first-paint', 'bridge-calls', 'mail-lists']
const ALL = readdirSync(join(root, 'dev/bench'))
  .filter(file => file.endsWith('.bench.ts'))
  .map(file => file.replace('.bench.ts', ''))
const [word] = process.argv.slice(2)

await bringDependencies()
await run('node', ['dev/tasks/build.mjs'])
for (const name of word ? ALL.filter(name => name.includes(word)) : FIGURES) {
  console.log(`\n${name}`)
  if (await run('node', [`dev/bench/${name}.bench.ts`])) process.exitCode = 1
}
if (!word)
  console.log(
    `\nMore about one thing: npm run bench -- ${ALL.filter(name => !FIGURES.includes(name)).join(' | ')}`,
  )
