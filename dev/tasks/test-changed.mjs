// Runs the tests that a change is most likely to break, in about a minute: those in or below the folder of a
// changed file that import an uncommitted file. Run `npm test` at the end, because a change can also break
// tests elsewhere.

import { execFileSync } from 'node:child_process'
import { dirname } from 'node:path'
import { installDebianPackages } from './debian-packages.mjs'
import { installDependencies } from './dependencies.mjs'
import { root, run } from './run.mjs'

const listFiles = (...args) =>
  execFileSync('git', ['-c', 'core.quotePath=false', ...args], { cwd: root, encoding: 'utf8' })
    .split('\n')
    .filter(path => path.includes('/'))

const changed = new Set([
  ...listFiles('diff', '--name-only', 'HEAD'),
  ...listFiles('ls-files', '--others', '--exclude-standard'),
])
const places = new Set([...changed].map(path => (path.endsWith('.test.ts') ? path : `${dirname(path)}/`)))
if (places.size > 0) {
  installDebianPackages({ isMust: true })
  await installDependencies()
  const args = [...places, ...process.argv.slice(2), '--passWithNoTests', '--changed']
  process.exitCode = await run('vitest', ['run', ...args])
} else console.log('There are no uncommitted changes. `npm test` runs all tests.')
