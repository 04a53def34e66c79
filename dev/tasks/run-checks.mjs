// Runs the checks in parallel. Prints what is wrong and how long each took.

import { join } from 'node:path'
import { giveUp, root, start } from './run.mjs'
import { fingerprintFiles, runInTurn } from './take-turns.ts'

// Called by its path, because the compiler that vue-tsc needs is also named `tsc`.
const NATIVE_TSC = 'node node_modules/typescript-native/bin/tsc'

const CHECKS = {
  'types of the Node code': `${NATIVE_TSC} --project tsconfig.node.json`,
  'types of the pages':
    'vue-tsc --project tsconfig.page.json --incremental --tsBuildInfoFile build/checks/pages.tsbuildinfo',
  'types of the shared code': `${NATIVE_TSC} --project tsconfig.shared.json`,
  'types of the store tests': `${NATIVE_TSC} --project tsconfig.store-tests.json`,
  'format and lint': 'biome ci --colors=off',
  'forgotten promises': 'oxlint --type-aware',
  'forgotten promises in components': 'node dev/tasks/check-page-scripts.mjs',
  'import rules': 'depcruise src shared local-backend dev tests --output-type err-long',
  'dead code': 'knip',
  messages: 'node dev/tasks/check-messages.ts',
}
const ALWAYS_PRINTED = 'messages'

/** All files that a check may read. Results are reused while these stay the same. */
const INPUTS = [
  '{*,.*}',
  '{src,shared,local-backend,dev,tests,docs,.ci,.github}/**/{*,.*}',
  'node_modules/.package-lock.json',
]

const runCommand = async line => {
  const [command, ...args] = line.split(' ')
  const { child, exitCode } = start(command, args, { stdio: ['ignore', 'pipe', 'pipe'] })
  let output = ''
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding('utf8').on('data', text => {
      output += text
    })
  if ((await exitCode) === 0) return { outcome: 'passed', output }
  return { outcome: child.signalCode ? 'interrupted' : 'failed', output }
}

const check = async name => {
  const startedAt = Date.now()
  const { outcome, output, isReused } = await runInTurn({
    file: join(root, 'build/checks', `${name.replaceAll(' ', '-')}.sqlite`),
    readFingerprint: () => fingerprintFiles(root, INPUTS),
    work: () => runCommand(CHECKS[name]),
  })
  const hasPassed = outcome === 'passed'
  const seconds = ((Date.now() - startedAt) / 1000).toFixed(1)
  const remark = isReused ? ', same files as in the last run' : ''
  console.log(`${hasPassed ? '✓' : '✗'} ${name} (${seconds} s${remark})`)
  if (!hasPassed || name === ALWAYS_PRINTED) console.log(output.trimEnd() || outcome)
  return hasPassed
}

const selectChecks = words => {
  const names = Object.keys(CHECKS)
  const unknown = words.find(word => !names.some(name => name.includes(word)))
  if (unknown) giveUp(`No check has "${unknown}" in its name. Choose one of: ${names.join('; ')}.`)
  return words.length === 0 ? names : names.filter(name => words.some(word => name.includes(word)))
}

// Each check and this process add a listener for signals.
process.setMaxListeners(Object.keys(CHECKS).length + 1)

// Running checks get the signal first. Waiting ones must not start after it.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => setImmediate(() => process.exit(1)))

const passes = await Promise.all(selectChecks(process.argv.slice(2)).map(check))
process.exitCode = passes.includes(false) ? 1 : 0
