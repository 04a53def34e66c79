// Runs the measured comparisons that tell how the application fares, or all whose file name contains the given word.

import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { bringDependencies } from './dependencies.mjs'
import { root, run, start } from './run.mjs'

/** Those of docs/performance.md. */
const FIGURES = [
  'start',
  'imap-folder',
  'list-window',
  'reading-screen',
  'mail-list-screen',
  'first-sync',
  'compose-typing',
  'triage',
  'calendar-week',
]
const ALL = readdirSync(join(root, 'dev/bench'))
  .filter(file => file.endsWith('.bench.ts'))
  .map(file => file.replace('.bench.ts', ''))
const [word] = process.argv.slice(2)

/** Services that run inside a bench log to its output, each line with a tag in brackets. */
const runBench = name => {
  const { child, exitCode } = start('node', [`dev/bench/${name}.bench.ts`], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  createInterface(child.stdout).on('line', line => line.startsWith('[') || console.log(line))
  return exitCode
}

await bringDependencies()
await run('node', ['dev/tasks/build.mjs'])
for (const name of word ? ALL.filter(name => name.includes(word)) : FIGURES) {
  console.log(`\n${name}`)
  if (await runBench(name)) process.exitCode = 1
}
if (!word)
  console.log(
    `\nMore about one thing: npm run bench -- ${ALL.filter(name => !FIGURES.includes(name)).join(' | ')}`,
  )
