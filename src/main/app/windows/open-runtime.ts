import { join } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { getUserConfig } from '#main/foundation/user-config/store.ts'
import { NoBrowserError } from '#platform/browser/find-browser.ts'
import type { BrowserLaunch } from '#platform/browser/launch-browser.ts'
import type { WebSession } from '#platform/browser/web-session.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import type { Lifecycle } from '#platform/process/lifecycle.ts'
import type { WindowRuntime, WindowRuntimeOptions } from '#platform/runtime-types.ts'
import { openWindowRuntime } from '#platform/window-runtime.ts'
import { contentSecurityPolicy } from '../security/content-policy.ts'
import { fetchRemotePicture } from '../security/remote-pictures.ts'
import { buildFolder } from './build-folder.ts'

/** The services for the pages: their calls, requests to our own schemes, and embedded pages. */
export type PageServices = Pick<WindowRuntimeOptions, 'calls' | 'schemes' | 'embeddedPages'>

type RuntimeNeeds = PageServices &
  Readonly<{
    browserLaunch: BrowserLaunch
    lifecycle: Pick<Lifecycle, 'report' | 'quit' | 'isQuitting'>
  }>

const log = getLogger('main')

/**
 * Resolves when the first window can be opened. Without the runtime there is no application, so the process ends if
 * something is missing.
 */
export const openRuntime = async ({
  browserLaunch,
  lifecycle,
  ...pageServices
}: RuntimeNeeds): Promise<WindowRuntime> => {
  const options = {
    userDataFolder: appFacts.userDataFolder,
    uiFolder: join(buildFolder, 'ui'),
    contentSecurityPolicy,
    ...pageServices,
    allowsDeveloperTools: !appFacts.isPackaged && process.env.VEDOVUD_DEV === '1',
    log,
  }
  const runtime = await openWindowRuntime(options, browserLaunch).catch(async (error: Error) => {
    // The message says what is missing. A stack would only distract from it.
    log.error(`[App] ${error.message}`)
    // A user who quits during the start has often closed the browser too.
    if (!lifecycle.isQuitting()) await explain(error)
    process.exit(1)
  })
  appFacts.noteBrowserVersion(runtime.browserVersion)
  runtime.onProcessEnded(end => lifecycle.report('childProcessEnded', end))
  runtime.onLost(reason => {
    log.error('[App] The browser that draws the windows has ended', { reason })
    process.exitCode = 1
    void lifecycle.quit()
  })
  // Not awaited, because the first page needs neither of them until its user does something.
  Promise.all([
    grantSessionPermissions(runtime.webSession),
    runtime.webSession.replaceForbiddenPictures(fetchRemotePicture),
  ]).catch((error: unknown) => log.error('[App] The pages have not got their permissions', error))
  return runtime
}

const explain = async (error: Error): Promise<void> => {
  const { explainFailedStart } = await import('#main/foundation/explain-failed-start.ts')
  const reason = error instanceof NoBrowserError ? 'main.launcher.noBrowser' : 'main.launcher.browserFailed'
  await explainFailedStart(new Error(reason, { cause: error }), getUserConfig().getLocale())
}

/** Allows the microphone for dictation, but never a camera. Only the UI itself may ask for the user's location. */
const grantSessionPermissions = (webSession: Pick<WebSession, 'setPermissions'>): Promise<void> =>
  webSession.setPermissions({ everyPage: ['microphone', 'clipboardWrite'], uiOnly: ['geolocation'] })
