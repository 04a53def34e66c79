// Provides what surrounds the application on a user's computer: the browser in which it opens pages, and the system
// that passes links to it.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterUse } from '../after-use.ts'
import type { TestApp } from '../app/start-app.ts'
import { linkOnPage } from '../sign-in-page.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { waitFor } from '../wait-for.ts'

/** Long enough for a busy machine, because the system starts several processes for each page and link. */
const OPENING_LIMIT_MS = 60_000

/** Creates the user's browser. Start the application with its `environment`. */
export const createUserBrowser = () => {
  const folder = temporaryFolder()
  const [program, opened] = [join(folder, 'xdg-open'), join(folder, 'pages')]
  writeFileSync(program, `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o700 })
  // Only whole lines count: the shell creates the file before it writes to it.
  const pages = () => (existsSync(opened) ? readFileSync(opened, 'utf8').split('\n').slice(0, -1) : [])
  let followed = 0
  const nextPage = async (): Promise<string> => {
    const address = await waitFor('the page in the browser', () => pages()[followed], OPENING_LIMIT_MS)
    followed += 1
    return address
  }
  /** Waits for the next page that opens, and returns the link of this user, or the first one. */
  const followPage = async (userName?: string): Promise<string> => linkOnPage(await nextPage(), userName)
  return {
    environment: { BROWSER: program },
    /** On a display the system opens its default browser, whatever `BROWSER` says. */
    environmentOnDisplay: { PATH: `${folder}:${process.env.PATH}` },
    nextPage,
    followPage,
    signIn: async (app: TestApp, userName?: string) => void (await openLink(app, await followPage(userName))),
  }
}

/** Opens a link through the system. If this starts the application, `ended` resolves when the application has ended. */
export const openLink = async ({ environment }: TestApp, link: string) => {
  const choices = join(environment.HOME ?? '', '.config/mimeapps.list')
  const isRegistered = () => readFileSync(choices, 'utf8').includes('x-scheme-handler/vedovud-email')
  await waitFor('the system to know the application', isRegistered, OPENING_LIMIT_MS)
  // Without a display the system would look for a browser instead.
  const env = { ...environment, DISPLAY: ':none' }
  const opening = spawn('xdg-open', [link], { env, stdio: 'ignore', detached: true })
  const ended = once(opening, 'exit')
  afterUse(() => {
    if (opening.exitCode === null && opening.pid) process.kill(-opening.pid)
  })
  return { ended }
}
