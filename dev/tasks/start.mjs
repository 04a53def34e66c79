// Opens the application beside a local backend.

import { once } from 'node:events'
import { bringDebianPackages } from './debian-packages.mjs'
import { bringDependencies } from './dependencies.mjs'
import { environment, giveUp, run, start } from './run.mjs'

bringDebianPackages({ isMust: false })
await bringDependencies()

const { DISPLAY, WAYLAND_DISPLAY, VEDOVUD_HEADLESS } = process.env
if (process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY && !VEDOVUD_HEADLESS)
  giveUp('There is no display to open a window on. Without a desktop, use: xvfb-run npm start')

// Before the backend, whose port the first start holds.
if ((await run('node', ['dev/tasks/raise-running.ts', ...process.argv.slice(2)])) === 0) {
  console.log('Vedovud is running already; its window comes to the front.')
  process.exit(0)
}

const backend = start('node', ['local-backend/main.ts'], { stdio: ['ignore', 'pipe', 'inherit'] })
backend.child.stdout.pipe(process.stdout)
const isReady = once(backend.child.stdout, 'data')
if (await run('node', ['dev/tasks/build.mjs'])) giveUp('The UI could not be built; the reason stands above.')
await Promise.race([isReady, backend.exitCode.then(() => process.exit(1))])

process.exitCode = await run('node', ['src/main/main.ts', ...process.argv.slice(2)], {
  env: { ...environment, VEDOVUD_DEV: '1' },
})
backend.child.kill()
