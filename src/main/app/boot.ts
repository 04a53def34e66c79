// The first half of the start. It imports little, so that the browser starts while the application's modules are
// loaded.

import { envProvider } from '#main/foundation/env-provider.ts'
import { getLogger, initLogger } from '#main/foundation/logger.ts'
import { applyUserDataOverride } from '#main/foundation/start-overrides.ts'
import { replaceUnnamedZone } from '#main/foundation/time-zone.ts'
import { getUserConfig } from '#main/foundation/user-config/store.ts'
import { shouldDeferBootForPendingInstall } from '#main/updates/boot-guard.ts'
import { launchBrowser } from '#platform/browser/launch-browser.ts'
import { openLinks } from '#platform/links/links.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { openLifecycle, watchForShutdown } from '#platform/process/lifecycle.ts'
import { claimInstance } from '#platform/process/single-instance.ts'
import { findWindowSystem } from '#platform/system/window-system.ts'
import { spellCheckerLanguages } from './windows/spell-checker.ts'

const log = getLogger('main')

/** Starts the application, or passes the call on to one that is already running. Ends at once during an update. */
export const boot = async (): Promise<void> => {
  replaceUnnamedZone()
  applyUserDataOverride()
  if (shouldDeferBootForPendingInstall()) process.exit(0)
  const { userDataFolder } = appFacts
  const lifecycle = openLifecycle(log)
  const links = openLinks([envProvider.deepLinkScheme, envProvider.emailDeepLinkScheme], log)
  const claim = claimInstance({
    userDataFolder,
    arguments: appFacts.arguments,
    onLaterStart: words => {
      links.receive(words, { startedTheApplication: false })
      lifecycle.report('activated')
    },
  })
  // Asked meanwhile, so that the browser can start at once.
  const [instance, windowSystem] = await Promise.all([claim.catch(endWithExplanation), findWindowSystem()])
  if (!instance) process.exit(0)
  links.receive(appFacts.arguments, { startedTheApplication: true })
  startLog()

  const languages = spellCheckerLanguages(getUserConfig().getLocale())
  const browserLaunch = launchBrowser(userDataFolder, {
    windowSystem,
    ...(languages && { spellCheckerLanguages: languages }),
    log,
  })
  // Imported late, because this library takes longer to load than everything that the start of the browser needs.
  const { openMessageBus } = await import('#platform/system/message-bus.ts')
  const { openKeychain } = await import('#platform/keychain/keychain.ts')
  const [sessionBus, systemBus] = [openMessageBus('session'), openMessageBus('system')]
  watchForShutdown(systemBus, lifecycle)
  const keychain = openKeychain({ userDataFolder, sessionBus, log })
  lifecycle.beforeQuit(keychain.close)

  const { startApplication } = await import('./start-application.ts')
  await startApplication({ lifecycle, links, sessionBus, systemBus, keychain, browserLaunch }, instance)
}

const endWithExplanation = async (error: unknown): Promise<never> => {
  const { explainFailedStart } = await import('#main/foundation/explain-failed-start.ts')
  await explainFailedStart(error)
  process.exit(1)
}

const startLog = (): void => {
  const { appName: name, appVersion: version, platformName } = envProvider
  initLogger({ logsDir: appFacts.logsFolder, appInfo: { name, version, platform: platformName } })
  process.on('uncaughtExceptionMonitor', error =>
    log.error('[App] Uncaught error, the application ends', error),
  )
}
