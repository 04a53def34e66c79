// The second half of the start, with the browser already on its way.

import { arch, platform } from 'node:process'
import { installChildProcessWatch } from '#main/foundation/child-process-watch.ts'
import { initCrashReporter } from '#main/foundation/crash-reporter.ts'
import { envProvider } from '#main/foundation/env-provider.ts'
import { setProxyResolver } from '#main/foundation/http/connections.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { writeBootSmokeMarker } from '#main/foundation/start-overrides.ts'
import { createProxyResolver } from '#platform/network/proxy.ts'
import { appFacts } from '#platform/process/app-facts.ts'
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
  log.info(`[Boot] App ready env:${JSON.stringify(envProvider)}`)
  logPhase('logger')
  installChildProcessWatch(lifecycle)
  setProxyResolver(createProxyResolver({ variables: process.env, sessionBus }))
  installSystemCATrust()
  logLaunchFacts(appFacts)

  const app = new MainApp({ ...desktop, shell: createShell({ sessionBus, log }) })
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

const logPhase = (phase: string): void => log.info(`[Boot] Boot phase:${phase} elapsed_ms:${elapsedMs()}`)

/** Since the start of the process. */
const elapsedMs = (): number => Math.round(performance.now())
