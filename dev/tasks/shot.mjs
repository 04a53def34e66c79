// Takes pictures of the inbox and of open mail, or of one screen in light and dark: `npm run shot -- /login`

import { installDebianPackages } from './debian-packages.mjs'
import { installDependencies } from './dependencies.mjs'
import { giveUp, run } from './run.mjs'

const SCREENS = ['/inbox', '/login']
const args = process.argv.slice(2)
if (args.some(arg => !arg.startsWith('--') && !SCREENS.includes(arg)))
  giveUp(`There is no such screen. Choose one of: ${SCREENS.join(', ')}`)

installDebianPackages({ isMust: true })
await installDependencies()
process.exitCode =
  (await run('node', ['dev/tasks/build.mjs'])) || (await run('node', ['dev/tasks/take-pictures.ts', ...args]))
