import { join } from 'node:path'
import { flushDeferredJsonWritesSync } from '#main/foundation/deferred-json.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { quitDraftFlush } from '#main/foundation/quit-draft-flush.ts'
import { applyUserDataOverride } from '#main/foundation/start-overrides.ts'
import { getUserConfig } from '#main/foundation/user-config/store.ts'
import { appFacts } from '#platform/app-facts.ts'
import { openMessageBus } from '#platform/message-bus.ts'
import { openWindowRuntime } from '#platform/window-runtime.ts'
import { registerIpcHandlers } from './bridge/register-handlers.ts'
import { buildFolder } from './build-folder.ts'
import { contentSecurityPolicy } from './content-policy.ts'
import { openMainWindow } from './windows/main-window.ts'

/** Opens the main window, and ends in order when it closes, when the browser is lost or when the system asks. */
export const startApplication = async (): Promise<void> => {
  applyUserDataOverride()
  const log = getLogger('main')
  const runtime = await openWindowRuntime({
    userDataFolder: appFacts.userDataFolder,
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

  let isEnding = false
  const drafts = {
    getTargets: () => runtime.windows().map(({ id, push }) => ({ id, send: push })),
    drainMain: async () => ({ pending: 0, timedOut: false }),
    log,
  }
  const flushDrafts = () => quitDraftFlush.flush(drafts, 'before_quit')
  const window = await openMainWindow({
    runtime,
    displays: runtime.displays(openMessageBus('session')),
    config: getUserConfig(),
    isEnding: () => isEnding,
    flushDrafts,
  })
  window.on('closed', askToEnd)

  await end
  isEnding = true
  await flushDrafts()
  await runtime.close()
  flushDeferredJsonWritesSync()
  process.exit()
}
