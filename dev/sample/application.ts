// Starts the application for development tasks such as `npm start` and `npm run shot`.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright'
import { waitFor } from '#tests/support/wait-for.ts'

export type Application = AsyncDisposable &
  Readonly<{
    exitCode: Promise<number>
    /** Returns the end of what the application has written to the terminal. */
    lastOutput(): string
    quit(): void
  }>

export type Launch = Readonly<{
  profile: string
  variables: NodeJS.ProcessEnv
  arguments?: readonly string[]
  isVerbose?: boolean
}>

const ENTRY = join(import.meta.dirname, '../../src/main/main.mjs')
const KEPT_OUTPUT_LENGTH = 2000
const START_LIMIT_MS = 60_000

export const launchApplication = ({ profile, variables, ...launch }: Launch): Application => {
  const child = spawn(process.execPath, [ENTRY, ...(launch.arguments ?? [])], {
    env: {
      ...process.env,
      APP_ENV: 'localhost',
      VEDOVUD_DEV: '1',
      VEDOVUD_USER_DATA_DIR: profile,
      ...variables,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  let isCut = false
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding('utf8').on('data', text => {
      output += text
      isCut ||= output.length > KEPT_OUTPUT_LENGTH
      output = output.slice(-KEPT_OUTPUT_LENGTH)
      if (launch.isVerbose) process.stdout.write(text)
    })
  // 'exit' can come before the last output, 'close' cannot.
  const exitCode = once(child, 'close').then(([code]) => (code as number | null) ?? 1)
  const quit = () => void child.kill()
  return {
    exitCode,
    lastOutput: () => (isCut ? output.slice(output.indexOf('\n') + 1) : output),
    quit,
    async [Symbol.asyncDispose]() {
      quit()
      await exitCode
    },
  }
}

/**
 * Variables that run the application without a window and separate from the desktop's keychain, notifications
 * and link handlers. The language is English, because the tasks find buttons by their labels.
 */
export const headlessVariables = (folder: string): NodeJS.ProcessEnv => ({
  VEDOVUD_HEADLESS: '1',
  LANGUAGE: 'en_US',
  DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(folder, 'no-bus')}`,
  XDG_CONFIG_HOME: folder,
  XDG_DATA_HOME: folder,
})

/** Lets `work` control the main window. Afterwards the window behaves normally again. */
export const withMainWindow = async <Result>(debugPort: number, work: (page: Page) => Promise<Result>) => {
  const connect = () => chromium.connectOverCDP(`http://127.0.0.1:${debugPort}`, { noDefaults: true })
  await using browser = await waitFor("the application's browser", connect, START_LIMIT_MS)
  // A window is empty until the application has loaded its page.
  const findPage = () =>
    browser
      .contexts()[0]
      ?.pages()
      .find(page => page.url().includes('/index.html'))
  return await work(await waitFor('the main window', findPage, START_LIMIT_MS))
}
