// Runs all checks side by side. Prints what is wrong, and how long each took.

import { bringDependencies } from './dependencies.mjs'
import { start } from './run.mjs'

const CHECKS = {
  'types of the main process': 'vue-tsc --project tsconfig.node.json',
  'types of the pages': 'vue-tsc --project tsconfig.page.json',
  'types of what they share': 'vue-tsc --project tsconfig.shared.json',
  'format and lint': 'biome ci --colors=off',
  'forgotten promises': 'oxlint --type-aware',
  'forgotten promises in components': 'node dev/tasks/check-page-scripts.mjs',
  'import rules': 'depcruise src shared local-backend dev tests --config .dependency-cruiser.cjs',
  'dead code': 'knip',
  texts: 'node dev/tasks/check-messages.ts',
}
const TELLS_ALWAYS = 'texts'

const check = async ([name, line]) => {
  const startedAt = Date.now()
  const [command, ...args] = line.split(' ')
  const { child, exitCode } = start(command, args, { stdio: ['ignore', 'pipe', 'pipe'] })
  let output = ''
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding('utf8').on('data', text => {
      output += text
    })
  const failed = (await exitCode) !== 0
  const seconds = ((Date.now() - startedAt) / 1000).toFixed(1)
  console.log(`${failed ? '✗' : '✓'} ${name} (${seconds} s)`)
  if (failed || name === TELLS_ALWAYS) console.log(output.trimEnd())
  return failed
}

await bringDependencies()
const failures = await Promise.all(Object.entries(CHECKS).map(check))
process.exitCode = failures.includes(true) ? 1 : 0
