import { join } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { appFacts } from '#platform/app-facts.ts'
import { openWindowRuntime } from '#platform/window-runtime.ts'
import { registerIpcHandlers } from './bridge/register-handlers.ts'
import { buildFolder } from './build-folder.ts'
import { contentSecurityPolicy } from './content-policy.ts'
import { openMainWindow } from './main-window.ts'

/** Opens the main window, and ends in order when it closes, when the browser is lost or when the system asks. */
export const startApplication = async (): Promise<void> => {
  const log = getLogger('main')
  const runtime = await openWindowRuntime({
    userDataFolder: process.env.VEDOVUD_USER_DATA_DIR || appFacts.userDataFolder,
    interfaceFolder: join(buildFolder, 'interface'),
    contentSecurityPolicy,
    schemes: {},
    calls: registerIpcHandlers(),
    log,
  }).catch((error: Error) => {
    // The machine lacks something, and the message says what: a stack would only hide it.
    log.error(`[App] ${error.message}`)
    process.exit(1)
  })

  const { promise: end, resolve: askToEnd } = Promise.withResolvers<void>()
  process.once('SIGTERM', () => askToEnd())
  process.once('SIGINT', () => askToEnd())
  runtime.onLost(reason => {
    log.error(`[App] The browser that draws the windows has ended reason:${reason}`)
    process.exitCode = 1
    askToEnd()
  })
  const window = await openMainWindow(runtime, log)
  window.on('closed', askToEnd)

  await end
  await runtime.close()
  process.exit()
}
