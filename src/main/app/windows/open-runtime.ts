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

/** What answers the pages: their calls, their requests for addresses of our own schemes, and pages inside them. */
export type PageServices = Pick<WindowRuntimeOptions, 'calls' | 'schemes' | 'embeddedPages'>

type RuntimeNeeds = PageServices &
  Readonly<{
    browserLaunch: BrowserLaunch
    lifecycle: Pick<Lifecycle, 'report' | 'quit' | 'isQuitting'>
  }>

const log = getLogger('main')

/** Ready for the first window. Without it there is no application, so a machine that lacks something ends the start. */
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
    // The message says what is missing: a stack would only hide it.
    log.error(`[App] ${error.message}`)
    // Who ends the application while it starts has often ended its browser too.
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
  // The first window opens meanwhile: its page needs neither before its user does something.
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

/** Dictation needs the microphone. A camera is never needed, and only the UI itself may ask where the user is. */
const grantSessionPermissions = (webSession: Pick<WebSession, 'setPermissions'>): Promise<void> =>
  webSession.setPermissions({ everyPage: ['microphone', 'clipboardWrite'], uiOnly: ['geolocation'] })
