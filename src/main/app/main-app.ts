// The one owner of the main process's services, from the start of the application to its end.

import { appLocation } from '#main/foundation/app-location.ts'
import { flushDeferredJsonWritesSync } from '#main/foundation/deferred-json.ts'
import { deviceConfigService } from '#main/foundation/device-identity.ts'
import { envProvider } from '#main/foundation/env-provider.ts'
import { startHeartbeat, stopHeartbeat } from '#main/foundation/heartbeat.ts'
import { setVURaziUnauthorizedObserver } from '#main/foundation/http/observers.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { setTracker, trackEvent } from '#main/foundation/tracking/facade.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { initMainI18n } from '#main/foundation/translations.ts'
import { getUserConfig } from '#main/foundation/user-config/store.ts'
import type { AuthEvent, Session } from '#main/session/auth-context.ts'
import { AuthService } from '#main/session/auth-service.ts'
import { DeepLinkService } from '#main/session/links/application-links.ts'
import { UserInfoService } from '#main/session/profile/user-profile.ts'
import type { Keychain } from '#platform/keychain/keychain.ts'
import type { Links } from '#platform/links/links.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import type { Lifecycle } from '#platform/process/lifecycle.ts'
import type { MessageBus } from '#platform/system/message-bus.ts'
import type { Shell } from '#platform/system/shell.ts'
import { configureSnoozeGate } from '#shared/mail/snooze.ts'
import { DeviceRegistrationService } from './account/device-registration.ts'
import { WebSignIn } from './account/web-session.ts'
import { pushAuthEvents } from './bridge/auth-events.ts'
import { configureAiWriteV2Gate } from './bridge/gates.ts'
import { registerIpcHandlers } from './bridge/register-handlers.ts'
import { allowedStrovaneOrigins } from './embedded-page/origins.ts'
import { finishForQuit, finishTracking, flushDraftsForQuit } from './lifecycle/quit.ts'
import { type Step, startAll } from './lifecycle/steps.ts'
import { UserSwitchQueue } from './lifecycle/user-switch-queue.ts'
import { InboxActions } from './navigation/inbox-actions.ts'
import { createNavigation } from './navigation/navigation.ts'
import { OauthReturns } from './navigation/oauth-returns.ts'
import { createUnauthorizedWatchdog } from './security/unauthorized-watchdog.ts'
import { createHeartbeatSnapshot } from './telemetry/heartbeat-snapshot.ts'
import { InstallEvents } from './telemetry/install-events.ts'
import { AppWindows } from './windows/app-windows.ts'
import { createWindowPushes } from './windows/window-pushes.ts'

/** What the system offers to the application. */
export type Desktop = Readonly<{
  lifecycle: Lifecycle
  links: Links
  sessionBus: MessageBus
  keychain: Keychain
  shell: Shell
}>

const HEARTBEAT_MS = 60_000
/** After a window that hangs, a silent backend must not hold up the user once more. */
const TRACKING_ENDS_AFTER_MS = 4000
const log = getLogger('main')

export class MainApp {
  readonly deepLinkService: DeepLinkService
  readonly #desktop: Desktop
  readonly #config = getUserConfig()
  readonly #auth: AuthService
  readonly #userInfo: UserInfoService
  readonly #deviceRegistration: DeviceRegistrationService
  readonly #windows: AppWindows
  readonly #send = createWindowPushes(() => this.#windows.all())
  readonly #inboxActions: InboxActions
  readonly #webSignIn: WebSignIn
  readonly #installEvents = new InstallEvents(this.#config)
  readonly #sessionRestore = Promise.withResolvers<void>()
  readonly #userSwitches = new UserSwitchQueue()

  constructor(desktop: Desktop) {
    const { links, shell, sessionBus, lifecycle, keychain } = desktop
    const launch = { variables: process.env, facts: appFacts }
    const config = this.#config
    this.#desktop = desktop
    // Before the sign-in, whose files belong to one endpoint.
    envProvider.restoreLoginEndpoint(config.getLoginEndpoint() ?? '')

    const auth = new AuthService({
      ...{ environment: envProvider, keychain, shell, config, launch },
      showMessageBox: (...question) => this.#windows.showMessageBox(...question),
    })
    const userInfo = new UserInfoService({ auth, environment: envProvider, launch })
    this.#auth = auth
    this.#userInfo = userInfo
    this.#deviceRegistration = new DeviceRegistrationService({
      ...{ auth, environment: envProvider, device: deviceConfigService },
    })
    this.#inboxActions = new InboxActions({
      mainWindow: () => this.#windows.main(),
      followLink: link => this.deepLinkService.handleURL(link),
    })
    const calls = registerIpcHandlers({
      ...{ auth, userInfo, config, shell, environment: envProvider, tracking: trackingService },
      sessionRestored: () => this.#sessionRestore.promise,
      windows: () => this.#windows.all(),
      syncWindowBackground: () => this.#windows.syncBackground(),
      onInboxReady: () => this.#inboxActions.resume(),
    })
    this.#windows = new AppWindows({
      ...{ config, sessionBus, lifecycle, shell, calls },
      mainPageGone: () => this.#inboxActions.pause(),
    })
    this.#webSignIn = new WebSignIn(() => this.#windows.webSession(), allowedStrovaneOrigins())
    this.deepLinkService = new DeepLinkService({ environment: envProvider, links, shell, launch })
    this.#connect()
  }

  /** Settles when the main window is there. The session comes back in the background. */
  async initialize(): Promise<void> {
    log.info('[App] Initializing')
    const userInfo = this.#userInfo
    const isDogfood = async () => (await userInfo.getUserCenterInfo())?.isDogfood ?? false
    const steps: readonly Step[] = [
      { name: 'translations', run: () => initMainI18n(this.#config.getLocale(), log) },
      { name: 'session', run: () => this.#restoreSession() },
      { name: 'install location', run: () => appLocation.probeAppLocation() },
      { name: 'device', run: () => deviceConfigService.initialize() },
      { name: 'usage events', run: () => this.#startTracking() },
      { name: 'snooze gate', run: () => configureSnoozeGate(() => userInfo.isSnoozeEligible(), log) },
      {
        name: 'writing gate',
        run: () => configureAiWriteV2Gate({ isSwitchedOn: this.#config.getAiWriteV2Enabled, isDogfood }),
      },
      {
        name: 'heartbeat',
        run: () => startHeartbeat({ intervalMs: HEARTBEAT_MS, snapshot: createHeartbeatSnapshot() }),
      },
    ]
    startAll(steps, (step, error) => log.error(`[App] Start step failed step:${step}`, error))
    await this.#windows.openMain()
    log.info('[App] Initialized')
  }

  showWindow(): void {
    this.#windows.showMain()
  }

  /** Keeps the link that started the application until its UI can follow it. */
  setPendingColdStartUrl(link: string): void {
    this.#inboxActions.holdStartLink(link)
  }

  async onBeforeQuit(): Promise<void> {
    const windows = this.#windows
    const start = performance.now()
    windows.prepareEnd()
    await finishForQuit([
      { name: 'drafts', run: () => flushDraftsForQuit(() => windows.all(), 'before_quit') },
      { name: 'windows', run: () => windows.closeAll() },
      { name: 'heartbeat', run: stopHeartbeat },
      {
        name: 'usage events',
        run: () => stopTracking(TRACKING_ENDS_AFTER_MS - (performance.now() - start)),
      },
      { name: 'browser', run: () => windows.end() },
      { name: 'preferences', run: flushDeferredJsonWritesSync },
    ])
  }

  #connect(): void {
    const auth = this.#auth
    const oauthReturns = new OauthReturns({ send: this.#send, deviceRegistration: this.#deviceRegistration })
    const { navigate } = createNavigation({
      ...{ oauthReturns, showWindow: () => this.showWindow() },
      dispatch: action => this.#inboxActions.dispatch(action),
    })
    this.deepLinkService.setNavigateHandler(navigate)
    this.deepLinkService.setActivateCallback(() => this.showWindow())
    this.deepLinkService.setStartLinkHolder(link => this.setPendingColdStartUrl(link))
    this.deepLinkService.setAuthService({
      // The session that comes back at the start must not replace the one that the link brings.
      handleCallback: async callback => {
        await this.#sessionRestore.promise
        return auth.handleCallback(callback)
      },
    })
    setVURaziUnauthorizedObserver(createUnauthorizedWatchdog(auth))
    envProvider.onLoginEndpointChange(id => void this.#config.setLoginEndpoint(id))
    pushAuthEvents({ auth, environment: envProvider, windows: () => this.#windows.all() })
    auth.on('Login', (session, meta) => void this.#open(session, meta?.restoredFromDisk === true))
    auth.on('Logout', (...[ended]) => this.#signOut(ended))
    this.#desktop.lifecycle.on('activated', () => this.showWindow())
    this.#desktop.lifecycle.on('sessionEnding', () => {
      log.info('[App] OS session-end confirmed')
      this.#windows.prepareEnd()
    })
  }

  async #restoreSession(): Promise<void> {
    try {
      await this.#desktop.keychain.ready
      await this.#auth.loadSession()
      const session = this.#auth.getSession()
      if (session) await this.#open(session, true)
    } catch (error) {
      log.error('[App] loadSession failed', error)
    } finally {
      this.#sessionRestore.resolve()
    }
  }

  #open(session: Session, isRestored: boolean): Promise<void> {
    // Windows ask for a user's features only once, and do not wait for the sign-out before.
    this.#userInfo.initialize()
    return this.#userSwitches.open({
      session,
      isStillSignedIn: () => this.#auth.getSession() === session,
      mailbox: [],
      account: [
        { name: 'device registration', run: () => this.#deviceRegistration.register('app_start') },
        { name: 'session check', run: () => isRestored && this.#auth.revalidateAsync() },
        { name: 'first run', run: () => this.#installEvents.trackFirstRun() },
      ],
    })
  }

  #signOut({ userId }: AuthEvent['Logout'][0]): void {
    const userInfo = this.#userInfo
    this.#userSwitches.close({
      userId,
      atOnce: [
        { name: 'inbox', run: () => this.#inboxActions.pause() },
        { name: 'user information', run: () => userInfo.destroy() },
        { name: 'snooze gate', run: () => configureSnoozeGate(() => userInfo.isSnoozeEligible(), log) },
      ],
      inTurn: [{ name: 'web session', run: () => this.#webSignIn.clear() }],
    })
  }

  #startTracking(): void {
    trackingService.initialize(this.#auth)
    setTracker(trackingService)
    trackEvent('app_launched', { environment: envProvider.environmentName })
    this.#installEvents.trackInstall()
  }
}

const stopTracking = async (patienceMs: number): Promise<void> => {
  trackEvent('app_quit', { uptime_ms: Math.round(process.uptime() * 1000) })
  await finishTracking(trackingService, patienceMs)
  setTracker(undefined)
}
