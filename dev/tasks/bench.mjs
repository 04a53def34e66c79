// Runs the benchmarks that have a goal, or all whose file name contains the given word.

import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { installDebianPackages } from './debian-packages.mjs'
import { installDependencies } from './dependencies.mjs'
import { giveUp, root, run, start } from './run.mjs'

/** The benchmarks with a goal in docs/performance.md. */
const FIGURES = [
  'start',
  'imap-folder',
  'list-window',
  'reading-screen',
  'mail-list-screen',
  'first-sync',
  'compose-typing',
  'proposal-typing',
  'triage',
  'calendar-week',
]
const ALL = readdirSync(join(root, 'dev/bench'))
  .filter(file => file.endsWith('.bench.ts'))
  .map(file => file.replace('.bench.ts', ''))
const [word] = process.argv.slice(2)
const chosen = word ? ALL.filter(name => name.includes(word)) : FIGURES
if (chosen.length === 0) giveUp(`There is no such benchmark. Choose one of: ${ALL.join(', ')}`)

/** Runs a benchmark without the log lines of the services inside it, which begin with a tag in brackets. */
const runBench = name => {
  const { child, exitCode } = start('node', [`dev/bench/${name}.bench.ts`], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  createInterface(child.stdout).on('line', line => line.startsWith('[') || console.log(line))
  return exitCode
}

installDebianPackages({ isMust: true })
await installDependencies()
if (await run('node', ['dev/tasks/build.mjs'])) process.exit(1)
for (const name of chosen) {
  console.log(`\n${name}`)
  if (await runBench(name)) process.exitCode = 1
}
if (!word)
  console.log(`\nOther benches: npm run bench -- ${ALL.filter(name => !FIGURES.includes(name)).join(' | ')}`)
