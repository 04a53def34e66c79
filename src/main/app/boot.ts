import { arch, platform } from 'node:process'
import { installChildProcessWatch } from '#main/foundation/child-process-watch.ts'
import { initCrashReporter } from '#main/foundation/crash-reporter.ts'
import { envProvider } from '#main/foundation/env-provider.ts'
import { setProxyResolver } from '#main/foundation/http/connections.ts'
import { getLogger, initLogger } from '#main/foundation/logger.ts'
import { applyUserDataOverride, writeBootSmokeMarker } from '#main/foundation/start-overrides.ts'
import { openKeychain } from '#platform/keychain/keychain.ts'
import { openLinks } from '#platform/links/links.ts'
import { createProxyResolver } from '#platform/network/proxy.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { type Lifecycle, openLifecycle } from '#platform/process/lifecycle.ts'
import { claimInstance } from '#platform/process/single-instance.ts'
import { openMessageBus } from '#platform/system/message-bus.ts'
import { createShell } from '#platform/system/shell.ts'
import { MainApp } from './main-app.ts'
import { installSystemCATrust } from './security/trusted-certificates.ts'
import { logLaunchFacts } from './telemetry/launch-facts.ts'

const log = getLogger('main')

/** Starts the application, or hands over to the one that runs already. */
export const boot = async (): Promise<void> => {
  applyUserDataOverride()
  const { userDataFolder } = appFacts
  const lifecycle = openLifecycle({ log, systemBus: openMessageBus('system') })
  const links = openLinks([envProvider.deepLinkScheme, envProvider.emailDeepLinkScheme], log)
  const instance = await claimInstance({
    userDataFolder,
    arguments: appFacts.arguments,
    onLaterStart: words => {
      links.receive(words, { startedTheApplication: false })
      lifecycle.report('activated')
    },
  })
  if (!instance) process.exit(0)
  links.receive(appFacts.arguments, { startedTheApplication: true })
  startLog(lifecycle)

  const sessionBus = openMessageBus('session')
  const keychain = openKeychain({ userDataFolder, sessionBus, log })
  lifecycle.beforeQuit(keychain.close)
  setProxyResolver(createProxyResolver({ variables: process.env, sessionBus }))
  installSystemCATrust()
  logLaunchFacts(appFacts)

  const app = new MainApp({
    lifecycle,
    links,
    sessionBus,
    keychain,
    shell: createShell({ sessionBus, log }),
  })
  lifecycle.beforeQuit(() => app.onBeforeQuit())
  lifecycle.beforeQuit(() => instance.refuseStarts())
  logPhase('main_app_construct')
  // The system takes its time to write the registration down, and nobody needs it yet.
  void app.deepLinkService.register().then(() => logPhase('deep_link_register'))
  await app.initialize()
  logPhase('main_app_initialize')
  log.info(`[Boot] Boot complete total_ms:${elapsedMs()} is_dev:${!appFacts.isPackaged}`)
  writeBootSmokeMarker({ version: envProvider.appVersion, platform, arch, elapsedMs: elapsedMs() })
}

const startLog = (lifecycle: Lifecycle): void => {
  const { appName: name, appVersion: version, platformName } = envProvider
  initLogger({ logsDir: appFacts.logsFolder, appInfo: { name, version, platform: platformName } })
  process.on('uncaughtExceptionMonitor', error =>
    log.error('[App] Uncaught error, the application ends', error),
  )
  initCrashReporter()
  log.info(`[Boot] App ready env:${JSON.stringify(envProvider)}`)
  logPhase('logger')
  installChildProcessWatch(lifecycle)
}

const logPhase = (phase: string): void => log.info(`[Boot] Boot phase:${phase} elapsed_ms:${elapsedMs()}`)

/** Since the start of the process. */
const elapsedMs = (): number => Math.round(performance.now())
