// Pictures of the inbox and of open mail, or of one screen in light and dark: `npm run shot -- /settings`

import { bringDebianPackages } from './debian-packages.mjs'
import { bringDependencies } from './dependencies.mjs'
import { run } from './run.mjs'

bringDebianPackages({ isMust: true })
await bringDependencies()
process.exitCode =
  (await run('node', ['dev/tasks/build.mjs'])) ||
  (await run('node', ['dev/tasks/take-pictures.ts', ...process.argv.slice(2)]))
