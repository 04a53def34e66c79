import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { afterAll, afterEach, type RunnerTask, TestRunner } from 'vitest'
import type { SampleOptions } from '#local-backend/sample/sample-data.ts'
import type { LocalBackend } from '#local-backend/server.ts'
import type { UserConfig } from '#shared/types/user-config.ts'
import { afterUse } from '../after-use.ts'
import { startPrivateBus } from '../desktop/private-bus.ts'
import { startSecretService } from '../desktop/secret-service.ts'
import { startBackend } from '../local-backend.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { keepEvidence } from './failure-evidence.ts'
import { type RunningApp, runApp } from './running-app.ts'

export type TestApp = Readonly<{
  /** Returns the window that opened first. */
  page(): Page
  /** Returns the current process, or the last one: its windows, its output, and ways to end it. */
  process(): RunningApp
  /** Starts the application again with the same data, after `quit` or `kill`. */
  startAgain(): Promise<void>
  backend: LocalBackend
  userDataFolder: string
  /** The environment of all processes of the application. */
  environment: NodeJS.ProcessEnv
}>

type AppOptions = Readonly<{
  sample?: SampleOptions
  /** The backend of another application. This one then runs on the same user's second device. */
  backend?: LocalBackend | undefined
  environment?: NodeJS.ProcessEnv
  /** Settings that the user has changed before. */
  settings?: Partial<UserConfig>
}>

const openApps = new Set<TestApp>()

const keepEvidenceOfFailed = async ({ name, result }: Pick<RunnerTask, 'name' | 'result'>): Promise<void> => {
  if (result?.state !== 'fail') return
  for (const [index, app] of [...openApps].entries())
    await keepEvidence(index === 0 ? name : `Application ${index + 1}, ${name}`, app)
}

if (process.env.VITEST) {
  afterEach(({ task }) => keepEvidenceOfFailed(task))
  const { file } = TestRunner.getCurrentSuite()
  // Also covers a failed `beforeAll`, after which neither tests nor `afterEach` run.
  afterAll(() => keepEvidenceOfFailed(file))
}

const createFolders = () => {
  const folder = temporaryFolder()
  const [userData, home, temporary] = [join(folder, 'data'), join(folder, 'home'), join(folder, 'tmp')]
  for (const path of [userData, home, temporary]) mkdirSync(path)
  return { userData, home, temporary }
}

/**
 * Starts the real application with a new profile, a keychain and its own backend. Everything ends with the test. A
 * failed test leaves pictures and logs in `build/failures/`.
 */
export const startApp = async (options: AppOptions = {}): Promise<TestApp> => {
  const { sample, environment, settings } = options
  const folders = createFolders()
  if (settings) writeFileSync(join(folders.userData, 'user-config.json'), JSON.stringify(settings))
  const backend = options.backend ?? (await startBackend(sample))
  const bus = await startPrivateBus()
  await startSecretService(bus.address)
  const variables = {
    PATH: process.env.PATH,
    HOME: folders.home,
    TMPDIR: folders.temporary,
    LANG: 'en_US.UTF-8',
    DBUS_SESSION_BUS_ADDRESS: bus.address,
    APP_ENV: 'localhost',
    VEDOVUD_USER_DATA_DIR: folders.userData,
    ...backend.variables,
    ...environment,
  }

  let running = await runApp(variables)
  const app: TestApp = {
    page: () => running.windows()[0] as Page,
    process: () => running,
    startAgain: async () => {
      running = await runApp(variables)
    },
    backend,
    userDataFolder: folders.userData,
    environment: variables,
  }
  openApps.add(app)
  afterUse(async () => {
    openApps.delete(app)
    await running.quit()
  })
  return app
}
