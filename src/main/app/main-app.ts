// Owns the services of the main process from the start of the application to its end. Each subsystem is set up in
// `features/`. This file lists them, and determines the order in which their steps run.

import { getLogger } from '#main/foundation/logger.ts'
import { type Session, userIdOf } from '#main/session/auth-context.ts'
import type { DeepLinkService } from '#main/session/links/application-links.ts'
import { registerIpcHandlers } from './bridge/register-handlers.ts'
import { createAccount } from './features/account.ts'
import { createAgent } from './features/agent.ts'
import { createAi } from './features/ai.ts'
import { createCalendar } from './features/calendar.ts'
import { type Core, createCore, type Desktop } from './features/core.ts'
import { createDiagnostics } from './features/diagnostics.ts'
import { createEmbeddedPage } from './features/embedded-page.ts'
import { createFiles } from './features/files.ts'
import { createGates } from './features/gates.ts'
import { createHeartbeat } from './features/heartbeat.ts'
import { createInstallation } from './features/installation.ts'
import { createLinks } from './features/links.ts'
import { createMail } from './features/mail.ts'
import { createMenus } from './features/menus.ts'
import { createNotices, createNotifications } from './features/notifications.ts'
import { createPrinting } from './features/printing.ts'
import { createSession } from './features/session.ts'
import { createSideWindows } from './features/side-windows.ts'
import { createTelemetry } from './features/telemetry.ts'
import { createTidy } from './features/tidy.ts'
import { createUpdates } from './features/updates.ts'
import { createWindows } from './features/windows.ts'
import { waitForFirstScreen } from './lifecycle/first-screen.ts'
import { finishForQuit } from './lifecycle/quit.ts'
import { startAll } from './lifecycle/steps.ts'
import { UserSwitchQueue } from './lifecycle/user-switch-queue.ts'

const log = getLogger('main')

/**
 * The order of these lines matters: a feature that needs another one's services receives them as
 * arguments, so it has to be created after that one.
 */
const createFeatures = (core: Core) => {
  const installation = createInstallation(core)
  const windows = createWindows(core)
  const session = createSession(core)
  const account = createAccount(core, session.services)
  const notices = createNotices(core)
  const mail = createMail(core, session.services, notices.notificationService)
  const calendar = createCalendar(core, mail.services)
  const diagnostics = createDiagnostics(core, mail.gauges)
  // Diagnostics needs the gauges of mail, and mail needs the power service of diagnostics. Mail is
  // therefore created first and gets the power service through this later call.
  mail.followSleep(diagnostics.power)
  const agent = createAgent(core, { ...mail.services, ...calendar.services }, diagnostics.power)
  const ai = createAi(core, mail.services)
  const tidy = createTidy(core, mail.services)
  const files = createFiles(core)
  const printing = createPrinting(core)
  const gates = createGates(core)
  const updates = createUpdates(core, diagnostics.power)
  const telemetry = createTelemetry(core, updates.services)
  const links = createLinks(core, session.services, account.services, mail.services)
  const embeddedPage = createEmbeddedPage(core, session.services, mail.services, links.services)
  const { perfWatch } = diagnostics.services
  // The screen lock is passed as a function, so it is read when somebody asks and not once at
  // creation.
  const notifications = createNotifications(core, notices, mail.services, links.openNotification, () =>
    perfWatch.isScreenLocked(),
  )
  const menus = createMenus(core, links.services, updates.services)
  const sideWindows = createSideWindows(core, mail.services, links.services, mail.installBodyMenu)
  const heartbeat = createHeartbeat([diagnostics.gauges, agent.gauges, mail.gauges])
  return {
    installation,
    windows,
    session,
    account,
    mail,
    calendar,
    agent,
    ai,
    tidy,
    files,
    printing,
    gates,
    telemetry,
    links,
    embeddedPage,
    notifications,
    menus,
    sideWindows,
    diagnostics,
    updates,
    heartbeat,
  }
}

/**
 * The constructor creates and connects the features, `initialize` runs their start steps and
 * `onBeforeQuit` their quit steps. In between, the events of `core.auth` lead to `#open` and
 * `#signOut`, which meet in one queue.
 */
export class MainApp {
  readonly deepLinkService: DeepLinkService
  readonly #core: Core
  readonly #features: ReturnType<typeof createFeatures>
  /**
   * Openings and sign-outs must share this queue, or a new user's mailbox could open while the
   * previous one still closes. If closing takes two seconds and the next sign-in comes after one,
   * the mailbox steps start at second two.
   */
  readonly #userSwitches = new UserSwitchQueue()
  /**
   * Resolved by the first screen or by the quit, whichever comes first. The second call has no
   * effect, because a promise settles once.
   */
  readonly #firstScreen = Promise.withResolvers<void>()

  constructor(desktop: Desktop) {
    const core = createCore(desktop)
    this.#core = core
    this.#features = createFeatures(core)
    const { windows, session, account, mail, calendar, agent, ai, files, printing } = this.#features
    const { telemetry, tidy, links, notifications, menus, sideWindows } = this.#features
    const { diagnostics, updates, embeddedPage } = this.#features
    this.deepLinkService = links.services.deepLinkService
    void waitForFirstScreen(core.appWindows).then(this.#firstScreen.resolve)
    // All services are spread into one object, so a key that occurs twice keeps the value of the
    // later feature. The result goes into `startRuntime` below, before `initialize` opens the main
    // window.
    const calls = registerIpcHandlers({
      ...core,
      ...windows.services,
      ...session.services,
      ...account.services,
      ...mail.services,
      ...calendar.services,
      ...agent.services,
      ...ai.services,
      ...tidy.services,
      ...files.services,
      ...printing.services,
      ...telemetry.services,
      ...links.services,
      ...embeddedPage.services,
      ...notifications.services,
      ...menus.services,
      ...sideWindows.services,
      ...diagnostics.services,
      ...updates.services,
    })
    const schemes = { ...mail.schemes, ...agent.schemes }
    core.appWindows.startRuntime(
      { calls, schemes, embeddedPages: embeddedPage.options },
      mail.drainDraftWrites,
    )
    // `meta` may be missing. Anything but an exact `true` counts as a new sign-in.
    core.auth.on('Login', (signedIn, meta) => void this.#open(signedIn, meta?.restoredFromDisk === true))
    core.auth.on('Logout', ({ userId }) => this.#signOut(userId))
  }

  /**
   * Resolves when the first screen is shown, for work that can wait until then. Also resolves when the application is
   * about to end.
   */
  get firstScreen(): Promise<void> {
    return this.#firstScreen.promise
  }

  /** Resolves when the main window is open. The session is restored in the background. */
  async initialize(): Promise<void> {
    const { windows, session, account, mail, installation, telemetry, diagnostics } = this.#features
    const { gates, heartbeat, menus, updates } = this.#features
    const logFailure = (step: string, error: unknown) => log.error('[App] Start step failed', { step }, error)
    log.info('[App] Initializing')
    // `startAll` calls these in order and runs each up to its first wait before `openMain` is
    // called. Nothing waits for the rest, and a failing step is logged without keeping the window
    // from opening.
    const steps = [
      ...windows.start,
      ...session.start(restored => this.#open(restored, true)),
      ...account.start,
      ...mail.start,
      ...installation.start,
      ...telemetry.start,
      ...diagnostics.start,
      ...gates.start,
    ]
    startAll(steps, logFailure)
    // This is awaited without a catch: if the window cannot open, `initialize` rejects, and
    // neither the update steps nor the later ones start.
    await this.#core.appWindows.openMain()
    startAll(updates.start, logFailure)
    const later = [...diagnostics.startWatchdog, ...menus.startTray, ...heartbeat.start]
    // Not awaited, so `initialize` resolves while these steps still wait for the first screen.
    void this.firstScreen.then(() => startAll(later, logFailure))
    log.info('[App] Initialized')
  }

  showWindow(): void {
    this.#core.appWindows.showMain()
  }

  /** Keeps the link that has started the application until the UI can follow it. */
  setPendingColdStartUrl(link: string): void {
    this.#features.links.services.inboxActions.holdStartLink(link)
  }

  /**
   * Runs the quit steps strictly one after the other. A failing step is logged and the next one
   * still runs, but a step that does not settle holds up those after it, as there is no time limit
   * here.
   */
  async onBeforeQuit(): Promise<void> {
    const { windows, heartbeat, mail, calendar, notifications, agent, menus, telemetry } = this.#features
    const { installation, diagnostics, updates, embeddedPage } = this.#features
    // Taken before anything else, so that telemetry learns when the quit began and not when its
    // own steps are reached.
    const startMs = performance.now()
    this.#core.appWindows.prepareEnd()
    // Without this, work that waits for `firstScreen` would stay pending if the application ends
    // before a screen is shown.
    this.#firstScreen.resolve()
    // The installation steps stand in this list twice, so they must bear a second run. Mail ends
    // after notifications, agent and calendar, which were created with its services.
    await finishForQuit([
      ...windows.quit,
      // The system may not wait for the remaining steps when it shuts down.
      ...installation.quit,
      ...heartbeat.quit,
      ...diagnostics.quit,
      ...telemetry.quit(startMs),
      ...notifications.quit,
      ...menus.quit,
      ...agent.quit,
      ...embeddedPage.quit,
      ...calendar.quit,
      ...mail.quit,
      windows.endBrowser,
      ...installation.quit,
      ...updates.quit,
    ])
  }

  /**
   * Prepares the user's features at once and leaves the rest to the queue. The promise resolves
   * when the opening steps have been started or dropped, not when they are done.
   */
  #open(signedIn: Session, isRestored: boolean): Promise<void> {
    const { auth, userInfo } = this.#core
    const { mail, calendar, notifications, account, agent, ai, session, telemetry } = this.#features
    const userId = userIdOf(signedIn)
    // Started without waiting for the previous sign-out, because windows ask for a user's features and persona only
    // once.
    userInfo.initialize()
    // With an empty id, `openMailboxForSession` leaves out the mailbox steps too, and the account
    // steps still run.
    if (userId) {
      ai.services.emailBrain.startForUser(userId)
      agent.startForUser(userId)
    }
    // `mail.open` is called right now to build its list, but the steps in the lists run only after
    // the earlier sign-outs have finished.
    const begun = this.#userSwitches.open({
      session: signedIn,
      // Compares the session object and not the user's id. If the same user signs out and in
      // again, the opening of the earlier session no longer counts as signed in.
      isStillSignedIn: () => auth.getSession() === signedIn,
      mailbox: mail.open(userId, [...calendar.mailboxOpened, ...agent.mailboxOpened]),
      account: [
        ...notifications.open,
        ...account.open,
        ...ai.open,
        ...session.open(isRestored),
        ...telemetry.open,
      ],
    })
    // `open` waits at least one turn even if nothing is being closed, so the mail service knows
    // the promise before any opening step runs.
    mail.services.mailService.expectOpening(begun)
    return begun
  }

  /**
   * The `atOnce` steps start before this returns, even while an earlier sign-out is still running.
   * The `inTurn` steps wait for that one, and then mail closes before the account does.
   */
  #signOut(userId: string | undefined): void {
    const { links, notifications, sideWindows, agent, ai, tidy } = this.#features
    const { session, printing, gates, mail, calendar, account, embeddedPage, updates } = this.#features
    this.#userSwitches.close({
      userId,
      atOnce: [
        ...links.signOut,
        ...embeddedPage.signOut,
        ...notifications.signOut,
        ...sideWindows.signOut,
        ...agent.signOut,
        ...ai.signOut,
        ...tidy.signOut,
        ...calendar.signOut,
        ...session.signOut,
        ...printing.signOut,
        ...gates.signOut,
        ...updates.signOut,
      ],
      inTurn: [...mail.signOut, ...account.signOut],
    })
  }
}
