// Creates what every subsystem may use. Each file in this folder sets up one subsystem: it creates the services from
// the core and from the services of earlier subsystems, connects them to events, and returns them with their steps
// (`start`, `open`, `signOut`, `quit`). `MainApp` decides when each list of steps runs.

import { deviceConfigService } from '#main/foundation/device-identity.ts'
import { envProvider } from '#main/foundation/env-provider.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { getUserConfig } from '#main/foundation/user-config/store.ts'
import { createAuthService } from '#main/session/auth-service.ts'
import { UserInfoService } from '#main/session/profile/user-profile.ts'
import type { BrowserLaunch } from '#platform/browser/launch-browser.ts'
import type { Keychain } from '#platform/keychain/keychain.ts'
import type { Links } from '#platform/links/links.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import type { Lifecycle } from '#platform/process/lifecycle.ts'
import { createFileDialogs } from '#platform/system/file-dialogs.ts'
import type { MessageBus } from '#platform/system/message-bus.ts'
import type { Shell } from '#platform/system/shell.ts'
import { AppWindows } from '../windows/app-windows.ts'
import { createWindowPushes } from '../windows/window-pushes.ts'

/** What the operating system provides. */
export type Desktop = Readonly<{
  lifecycle: Lifecycle
  links: Links
  sessionBus: MessageBus
  systemBus: MessageBus
  keychain: Keychain
  shell: Shell
  browserLaunch: BrowserLaunch
}>

export type Core = Readonly<ReturnType<typeof createCore>>

export const createCore = (desktop: Desktop) => {
  const { keychain, lifecycle, sessionBus, shell, browserLaunch } = desktop
  const environment = envProvider
  const config = getUserConfig()
  const launch = { variables: process.env, facts: appFacts }
  // Must happen before the sign-in is restored, because its files belong to one endpoint.
  environment.restoreLoginEndpoint(config.getLoginEndpoint() ?? '')

  const appWindows = new AppWindows({ config, sessionBus, lifecycle, shell, browserLaunch })
  const { showMessageBox } = appWindows
  const storeDrafts = () => appWindows.flushDrafts('sign_out')
  const auth = createAuthService({
    environment,
    keychain,
    shell,
    config,
    launch,
    showMessageBox,
    storeDrafts,
  })
  const pushes = createWindowPushes(() => appWindows.all(), {
    accountsChanged: () => appWindows.events.emit('accountsChanged'),
    unreadChanged: () => appWindows.events.emit('unreadChanged'),
  })
  const onFirstAnswer = () => pushes.sendToAllWindows('userCenter', 'onInfoArrived', undefined)
  return {
    ...desktop,
    environment,
    config,
    launch,
    device: deviceConfigService,
    appWindows,
    fileDialogs: createFileDialogs({ sessionBus, log: getLogger('main') }),
    ...pushes,
    auth,
    userInfo: new UserInfoService({ auth, environment, launch, onFirstAnswer }),
  }
}
