// Runs the long scenarios in `dev/soak/`, which test the application under kills and failing servers, or
// those whose file name contains the given word. `SOAK_SEED` repeats the random choices of an earlier run.

import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { installDebianPackages } from './debian-packages.mjs'
import { installDependencies } from './dependencies.mjs'
import { root, run } from './run.mjs'

const [word = ''] = process.argv.slice(2)
const all = readdirSync(join(root, 'dev/soak'))
  .filter(file => file.endsWith('.soak.ts'))
  .map(file => file.replace('.soak.ts', ''))
const chosen = all.filter(name => name.includes(word))
if (chosen.length === 0) {
  console.error(`There is no such scenario. Choose one of: ${all.join(', ')}`)
  process.exit(1)
}

installDebianPackages({ isMust: true })
await installDependencies()
if (await run('node', ['dev/tasks/build.mjs'])) process.exit(1)
for (const name of chosen) {
  console.log(`\n${name}`)
  if (await run('node', [`dev/soak/${name}.soak.ts`])) process.exitCode = 1
}
