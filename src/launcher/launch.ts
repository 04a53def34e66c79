// Starts the local backend and the application, and ends the backend after it. One launcher runs for each user: a later
// one hands over what it was given. So a start during a quit gets a backend that stays. After an update the launcher of the
// new version takes over.

import { type ChildProcess, spawn } from 'node:child_process'
import { join } from 'node:path'
import { applyUserDataOverride } from '#main/foundation/start-overrides.ts'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { findLauncher } from '#platform/process/installation.ts'
import { forgetRestart, isRestartWanted } from '#platform/process/restart-mark.ts'
import { claimInstance, handOverToRunning } from '#platform/process/single-instance.ts'
import { type Backend, openBackend } from './backend.ts'

const APPLICATION = join(import.meta.dirname, '../main/main.mjs')

// The application keeps its own compile cache: other programs that it starts must not fill ours.
const { NODE_COMPILE_CACHE, VEDOVUD_PLATFORM_PORT: _, ...variables } = process.env
const environment = variables.APP_ENV || 'localhost'

const launch = async (words: readonly string[]): Promise<number> => {
  applyUserDataOverride()
  const { userDataFolder } = appFacts
  if (await handOverToRunning({ userDataFolder, arguments: words })) return 0

  const applications = new Set<ChildProcess>()
  const allEnded = Promise.withResolvers<number>()
  const forNextVersion: string[] = []
  const open = (given: readonly string[]) => {
    if (isRestartWanted(userDataFolder)) return void forNextVersion.push(...given)
    const env = { ...variables, APP_ENV: environment }
    const application = spawn(process.execPath, ['--enable-source-maps', APPLICATION, ...given], {
      env,
      stdio: 'inherit',
    })
    applications.add(application)
    application.once('exit', code => {
      applications.delete(application)
      if (applications.size === 0) allEnded.resolve(code ?? 1)
    })
  }

  const backend = Promise.withResolvers<Backend | undefined>()
  const instance = await claimInstance({
    userDataFolder: join(userDataFolder, 'launcher'),
    arguments: words,
    onLaterStart: given =>
      void backend.promise.then(
        () => open(given),
        () => undefined,
      ),
  })
  if (!instance) return 0
  // Of an application whose launcher was killed.
  forgetRestart(userDataFolder)

  const passOn = (signal: NodeJS.Signals) => {
    if (applications.size === 0) process.exit(1)
    // A terminal reaches the application by itself.
    if (signal === 'SIGTERM') for (const application of applications) application.kill()
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, passOn)

  if (!findBrowser()) throw new Error('main.launcher.noBrowser')
  backend.resolve(
    environment.toLowerCase() === 'localhost' ? openBackend({ ...variables, NODE_COMPILE_CACHE }) : undefined,
  )
  const started = await backend.promise
  open(words)
  const exitCode = await allEnded.promise
  instance.refuseStarts()
  await started?.close()
  // The links of this start have been followed. Its switches still count: one says where the user is signed in.
  const switches = words.filter(word => word.startsWith('--'))
  if (isRestartWanted(userDataFolder)) startInstalledVersion([...forNextVersion, ...switches])
  return exitCode
}

/** It waits until this process has ended, and removes the mark. */
const startInstalledVersion = (words: readonly string[]): void => {
  const launcher = findLauncher()
  if (!launcher) return
  const program = spawn(launcher.path, words, { env: variables, detached: true, stdio: 'ignore' })
  program.on('error', error => console.error('The new version does not start', error))
  program.unref()
}

try {
  process.exitCode = await launch(process.argv.slice(2))
} catch (error) {
  const { explainFailedStart } = await import('#main/foundation/explain-failed-start.ts')
  await explainFailedStart(error)
  process.exitCode = 1
}
