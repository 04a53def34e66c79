import { join } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import type { BrowserLaunch } from '#platform/browser/launch-browser.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import type { Lifecycle } from '#platform/process/lifecycle.ts'
import type { WindowRuntime, WindowRuntimeOptions } from '#platform/runtime-types.ts'
import { openWindowRuntime } from '#platform/window-runtime.ts'
import { contentSecurityPolicy } from '../security/content-policy.ts'
import { fetchRemotePicture } from '../security/remote-pictures.ts'
import { grantSessionPermissions } from '../security/session-permissions.ts'
import { buildFolder } from './build-folder.ts'

/** What answers the pages: their calls, their requests for addresses of our own schemes, and pages inside them. */
export type PageServices = Pick<WindowRuntimeOptions, 'calls' | 'schemes' | 'embeddedPages'>

type RuntimeNeeds = PageServices &
  Readonly<{
    browserLaunch: BrowserLaunch
    lifecycle: Pick<Lifecycle, 'report' | 'quit'>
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
  const runtime = await openWindowRuntime(options, browserLaunch).catch((error: Error) => {
    // The message says what is missing: a stack would only hide it.
    log.error(`[App] ${error.message}`)
    process.exit(1)
  })
  appFacts.noteBrowserVersion(runtime.browserVersion)
  runtime.onProcessEnded(end => lifecycle.report('childProcessEnded', end))
  runtime.onLost(reason => {
    log.error(`[App] The browser that draws the windows has ended reason:${reason}`)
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
