// Takes pictures of the real application with the sample mail, and renews those of the README when asked.

import { copyFileSync, mkdirSync, mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { parseArgs } from 'node:util'
import type { Page } from 'playwright'
import { freePort } from '#tests/support/free-port.ts'
import { headlessVariables, launchApplication, withMainWindow } from '../sample/application.ts'
import {
  takeAgentPictures,
  takeCalendarPictures,
  takeMailPictures,
  takePicture,
  takeWritingPicture,
} from '../sample/pictures.ts'
import { startSampleServers } from '../sample/servers.ts'
import { findSignInButton, prepareSignIn } from '../sample/sign-in.ts'

const README_PICTURES = join(import.meta.dirname, '../../docs/pictures')
const WINDOW_SIZE = { width: 1440, height: 900 }

/**
 * Parsing is strict by default, so an unknown option throws here, before any server or folder
 * exists.
 */
const { values, positionals } = parseArgs({
  options: { readme: { type: 'boolean' } },
  allowPositionals: true,
})
const [route] = positionals

const takeRoutePictures = async (page: Page, route: string): Promise<string[]> => {
  // Changing only the hash lets the page change its route without a reload, which keeps the
  // session that was just opened.
  await page.evaluate(`location.hash = ${JSON.stringify(route)}`)
  await page.waitForLoadState('networkidle')
  // Turns a route into a file name: `/login` becomes `-login` and then `login`. A route without
  // word characters, such as `/`, leaves nothing and gets the name `start`.
  const name = route.replace(/[^\w]+/g, '-').replace(/^-|-$/g, '') || 'start'
  return [await takePicture(page, `${name}-light`, 'light'), await takePicture(page, `${name}-dark`, 'dark')]
}

const takeScreenPictures = async (page: Page): Promise<string[]> => {
  const mail = await takeMailPictures(page)
  const writing = await takeWritingPicture(page)
  const calendar = await takeCalendarPictures(page)
  const agent = await takeAgentPictures(page)
  if (values.readme) {
    mkdirSync(README_PICTURES, { recursive: true })
    for (const path of [mail.newsletter, writing, calendar.light, agent.light])
      copyFileSync(path, join(README_PICTURES, basename(path)))
  }
  return [...Object.values(mail), writing, ...Object.values(calendar), ...Object.values(agent)]
}

// What `using` declares is disposed of in reverse order, also after an error: first the
// application, then the servers, and last the folder that holds the profile.
using folder = mkdtempDisposableSync(join(tmpdir(), 'vedovud-pictures-'))
await using servers = await startSampleServers({ port: 0 })
const profile = join(folder.path, 'profile')
const automatic = prepareSignIn(folder.path, profile)
const debugPort = await freePort()
const variables = {
  ...servers.variables,
  ...automatic.variables,
  ...headlessVariables(folder.path),
  VEDOVUD_DEBUG_PORT: String(debugPort),
}
await using application = launchApplication({ profile, variables })
// On a signal the application quits first, so that this process can clean up.
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, application.quit)
/**
 * This promise never resolves, it can only reject, whatever the exit code is. It also rejects when
 * the application quits normally at the end, but by then the race below has settled and handles
 * that rejection silently.
 */
const endedEarly = application.exitCode.then(code => {
  throw new Error(`${application.lastOutput()}\nVedovud ended with code ${code}.`)
})

const taken = withMainWindow(debugPort, async page => {
  await page.setViewportSize(WINDOW_SIZE)
  // The pictures of `/login` need the signed-out page, so this route only waits for the button.
  // Every other route, and a run without one, signs in first.
  if (route === '/login') await findSignInButton(page).waitFor()
  else await automatic.signIn(page, servers.backend.store.user.name)
  return route ? takeRoutePictures(page, route) : takeScreenPictures(page)
})
/**
 * If the application ends before the pictures are done, the race fails at once with its last
 * output.
 */
const paths = await Promise.race([taken, endedEarly])
console.log(paths.join('\n'))
