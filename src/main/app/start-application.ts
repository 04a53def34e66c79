// The second half of the start. The browser is already starting.

import { arch, platform } from 'node:process'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { perfSpan } from '#main/diagnostics/main-spans.ts'
import { installChildProcessWatch } from '#main/foundation/child-process-watch.ts'
import { initCrashReporter } from '#main/foundation/crash-reporter.ts'
import { envProvider } from '#main/foundation/env-provider.ts'
import { setProxyResolver } from '#main/foundation/http/connections.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { holdNetwork } from '#main/foundation/network-start.ts'
import { writeBootSmokeMarker } from '#main/foundation/start-overrides.ts'
import { createProxyResolver } from '#platform/network/proxy.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import type { Lifecycle } from '#platform/process/lifecycle.ts'
import type { RunningInstance } from '#platform/process/single-instance.ts'
import { createShell } from '#platform/system/shell.ts'
import type { Desktop } from './features/core.ts'
import { MainApp } from './main-app.ts'
import { installSystemCATrust } from './security/trusted-certificates.ts'
import { logLaunchFacts } from './telemetry/launch-facts.ts'

const log = getLogger('main')

export const startApplication = async (
  desktop: Omit<Desktop, 'shell'>,
  instance: RunningInstance,
): Promise<void> => {
  const { lifecycle, sessionBus } = desktop
  initCrashReporter()
  log.info('[Boot] App ready', { env: JSON.stringify(envProvider) })
  endPhase('logger')
  installChildProcessWatch(lifecycle)
  setProxyResolver(createProxyResolver({ variables: process.env, sessionBus }))
  logLaunchFacts(appFacts)

  const constructedFromMs = performance.now()
  const app = new MainApp({ ...desktop, shell: createShell({ sessionBus, log }) })
  lifecycle.beforeQuit(() => app.onBeforeQuit())
  lifecycle.beforeQuit(() => instance.refuseStarts())
  endPhase('main_app_construct', constructedFromMs)
  // Loading the certificates and the library for requests blocks the main loop for about 70 ms each. Waiting work runs
  // in between.
  holdNetwork(app.firstScreen.then(installSystemCATrust).then(() => nextTurn()))
  void app.firstScreen.then(() => registerLinks(app, lifecycle))
  const openedFromMs = performance.now()
  await app.initialize()
  endPhase('main_app_initialize', openedFromMs)
  log.info('[Boot] Boot complete', { totalMs: elapsedMs(), isDev: !appFacts.isPackaged })
  writeBootSmokeMarker({ version: envProvider.appVersion, platform, arch, elapsedMs: elapsedMs() })
}

/** Registers the application's links, which takes the system a while. */
const registerLinks = async ({ deepLinkService }: MainApp, lifecycle: Lifecycle): Promise<void> => {
  if (lifecycle.isQuitting()) return
  const fromMs = performance.now()
  await deepLinkService.register()
  endPhase('deep_link_register', fromMs)
}

/** Records how long a phase took, and logs when it ended. `fromMs` counts from the start of the process. */
const endPhase = (phase: string, fromMs = 0): void => {
  perfSpan.record(`boot.${phase}`, performance.now() - fromMs)
  log.info('[Boot] Boot', { phase, elapsedMs: elapsedMs() })
}

/** Returns the time since the start of the process. */
const elapsedMs = (): number => Math.round(performance.now())
