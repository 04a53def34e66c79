import { spawn } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterUse } from './after-use.ts'
import { followPage } from './auth-world.ts'
import type { TestApp } from './start-app.ts'
import { temporaryFolder } from './temporary-folder.ts'
import { waitFor } from './wait-for.ts'

/** The system starts a process for each page, which takes its time on a busy machine. */
const OPENING_LIMIT_MS = 30_000

/** The user's own browser, in which the application opens pages. Start the application with its environment. */
export const createUserBrowser = () => {
  const folder = temporaryFolder()
  const [program, opened] = [join(folder, 'browser'), join(folder, 'pages')]
  writeFileSync(program, `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o700 })
  const pages = () => (existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n') : [])
  let followed = 0
  return {
    environment: { BROWSER: program },
    /** Clicks on the first link of the next page that opens; the system hands it to the application. */
    async signIn({ userDataFolder, environment }: TestApp): Promise<void> {
      const address = await waitFor('the page in the browser', () => pages()[followed], OPENING_LIMIT_MS)
      followed += 1
      const callback = new URLSearchParams({ ...(await followPage(address)) })
      const link = `vedovud://auth/callback?${callback}`
      const start = spawn(join(userDataFolder, 'open-link'), [link], { env: environment, stdio: 'ignore' })
      afterUse(() => start.kill())
    },
  }
}
