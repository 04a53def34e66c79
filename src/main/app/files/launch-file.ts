import { existsSync } from 'node:fs'
import { getLogger } from '#main/foundation/logger.ts'
import { fileExtension } from '#main/foundation/safe-file-name.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { ProgramRunner } from '#platform/system/run-program.ts'
import type { Shell } from '#platform/system/shell.ts'
import { launchWithApp, resolveLaunchPlan } from './open-with.ts'

export type LaunchNeeds = Readonly<{
  platform: NodeJS.Platform
  config: Pick<
    UserConfigStore,
    | 'getOpenWithApps'
    | 'getOpenWithAppForExtension'
    | 'rememberOpenWithApp'
    | 'clearOpenWithForExtension'
    | 'forgetOpenWithApp'
  >
  shell: Pick<Shell, 'openFile'>
  programs: ProgramRunner
}>

const log = getLogger('main')

/** Opens a file with the program that the user last chose for its type, or else with the system's. */
export const launchFile = async (
  { platform, config, shell, programs }: LaunchNeeds,
  path: string,
): Promise<void> => {
  const extension = fileExtension(path)
  const kind = { ext: extension || 'none' }
  const plan = resolveLaunchPlan(platform, config.getOpenWithAppForExtension(extension), existsSync)
  if (plan.via === 'remembered') {
    await launchWithApp(platform, plan.app.path, path, programs)
    return log.info('[Attachment] attachment launched', { ...kind, via: 'remembered', app: plan.app.name })
  }
  if (plan.staleApp) {
    log.warn('[Attachment] openWith app missing, falling back to OS default', { ...kind, app: plan.staleApp })
    config.forgetOpenWithApp(plan.staleApp)
  }
  await shell.openFile(path)
  log.info('[Attachment] attachment launched', { ...kind, via: 'system_default' })
}
