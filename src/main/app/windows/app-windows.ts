import { EventEmitter } from 'node:events'
import { getLogger } from '#main/foundation/logger.ts'
import {
  type FlushCollaborators,
  type FlushResult,
  QUESTION_FOLLOWS,
} from '#main/foundation/quit-draft-flush.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { BrowserLaunch } from '#platform/browser/launch-browser.ts'
import type { WebSession } from '#platform/browser/web-session.ts'
import type { PrintDocument } from '#platform/printing/print-window.ts'
import type { PrintableDocument } from '#platform/printing/printable-document.ts'
import type { Lifecycle } from '#platform/process/lifecycle.ts'
import type { WindowRuntime } from '#platform/runtime-types.ts'
import { type Displays, openDisplays } from '#platform/system/displays.ts'
import type { MessageBus } from '#platform/system/message-bus.ts'
import type { Shell } from '#platform/system/shell.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { ShowMessageBox } from '#platform/windows/message-box.ts'
import { WindowClosedError } from '#platform/windows/window-closed-error.ts'
import { confirmLoss } from '../lifecycle/lost-words-question.ts'
import { flushDraftsForQuit } from '../lifecycle/quit.ts'
import { fetchRemotePicture } from '../security/remote-pictures.ts'
import { openMainWindow } from './main-window.ts'
import { openRuntime, type PageServices } from './open-runtime.ts'
import { syncWindowBackground, windowBackground } from './window-background.ts'

type WindowNeeds = Readonly<{
  config: UserConfigStore
  sessionBus: MessageBus
  lifecycle: Lifecycle
  browserLaunch: BrowserLaunch
  shell: Pick<Shell, 'openAddress'>
}>

type WindowEvents = {
  /** Emitted with the new main window, for listeners to its own events, such as its focus. */
  mainOpened: [window: PlatformWindow]
  /** Emitted when the user sees the main window for the first time. */
  mainFirstShown: [window: PlatformWindow]
  /** Emitted when the main window is brought to the front again. */
  mainShown: []
  /** Emitted when an account was added, removed or got other permissions. */
  accountsChanged: []
  /** Emitted when the number of unread mail may have changed. */
  unreadChanged: []
  /** Emitted when the page of the main window is gone or loads again. */
  mainPageGone: []
}

const log = getLogger('main')

/** Opens and closes the application's windows, and owns the runtime that draws them. */
export class AppWindows {
  readonly events = new EventEmitter<WindowEvents>()
  readonly displays: Displays
  readonly #needs: WindowNeeds
  readonly #opening = Promise.withResolvers<WindowRuntime>()
  readonly #draftDrain = Promise.withResolvers<FlushCollaborators['drainMain']>()
  #runtime: WindowRuntime | undefined
  #main: PlatformWindow | undefined
  #mainOpening: Promise<void> | undefined
  #mainBackground: Promise<string> | undefined
  #endQuestion: Promise<boolean> | undefined
  #isEnding = false
  #isInstalling = () => false

  constructor(needs: WindowNeeds) {
    this.#needs = needs
    const { browserLaunch, sessionBus } = needs
    const browser = browserLaunch.browser.then(({ session }) => session)
    browser.catch(() => undefined)
    this.displays = openDisplays({ browser, sessionBus })
  }

  /** Separate from the constructor, because the services that answer the pages need this instance. */
  startRuntime(pageServices: PageServices, drainDraftWrites: FlushCollaborators['drainMain']): void {
    const { config, lifecycle, browserLaunch } = this.#needs
    this.#draftDrain.resolve(drainDraftWrites)
    this.#opening.resolve(openRuntime({ ...pageServices, lifecycle, browserLaunch }))
    void this.#opening.promise.then(runtime => {
      this.#runtime = runtime
    })
    // Some systems have to run a program to find out the theme. Started now, it is finished when the browser is ready.
    this.#mainBackground = windowBackground({ config, displays: this.displays })
  }

  all(): readonly PlatformWindow[] {
    return this.#runtime?.windows() ?? []
  }
  main(): PlatformWindow | undefined {
    return this.#main
  }
  /** Opens the main window first, because the data of pages can be cleared only while a window is open. */
  async webSession(): Promise<WebSession> {
    await this.openMain()
    return (await this.#opening.promise).webSession
  }
  /** Opens the main window if necessary, because a window draws the question. */
  readonly showMessageBox: ShowMessageBox = async (options, parent) => {
    await this.openMain()
    return (await this.#opening.promise).showMessageBox(options, parent)
  }
  readonly renderPdf = async (document: PrintableDocument): Promise<Uint8Array> =>
    (await this.#opening.promise).renderPdf(document, fetchRemotePicture)
  readonly print: PrintDocument = async (...order) => (await this.#opening.promise).print(...order)

  /** Resolves when the main window is open. It is opened only once. */
  openMain(): Promise<void> {
    this.#mainOpening ??= this.#openMain().catch((error: unknown) => {
      // During a quit the browser ends before the window has opened.
      if (this.#isEnding) return
      if (!(error instanceof WindowClosedError)) throw error
      log.info('[App] The main window was closed while it opened')
      void this.#needs.lifecycle.quit()
    })
    return this.#mainOpening
  }

  /** Brings the main window to the front. */
  showMain(): void {
    if (this.#isEnding) return
    this.events.emit('mainShown')
    this.openMain().then(
      () => this.#main?.show(),
      (error: unknown) => log.error('[App] The main window did not open', error),
    )
  }

  /** Called after each change of the theme. */
  async syncBackground(): Promise<void> {
    await syncWindowBackground(this.all(), { config: this.#needs.config, displays: this.displays })
  }

  /**
   * Called before a quit, before the main window closes, and before a sign-out or the removal of an account. Never
   * rejects.
   */
  async flushDrafts(
    reason: 'before_quit' | 'sign_out' | 'account_removal' | typeof QUESTION_FOLLOWS = 'before_quit',
  ): Promise<FlushResult> {
    return flushDraftsForQuit(() => this.all(), await this.#draftDrain.promise, reason)
  }
  /** Called when the user ends the application. Asks first if mail would be lost, and returns whether to go on. */
  mayEnd(): Promise<boolean> {
    this.#endQuestion ??= this.#askBeforeLoss().finally(() => {
      this.#endQuestion = undefined
    })
    return this.#endQuestion
  }
  async #askBeforeLoss(): Promise<boolean> {
    const { loss } = await this.flushDrafts(QUESTION_FOLLOWS)
    if (!loss || this.#isEnding) return true
    // The window may be hidden, and the question with it.
    this.showMain()
    if (!(await confirmLoss(loss, this.showMessageBox))) return false
    // Flushed again, because the window may close before the quit asks it for the last time.
    await this.flushDrafts()
    return true
  }
  /** From now on, every window closes when it is asked to. */
  prepareEnd(): void {
    this.#isEnding = true
  }
  /** Lets the main window close too while a new version is being installed. */
  closeDuringInstallation(isInstalling: () => boolean): void {
    this.#isInstalling = isInstalling
  }
  /** Closes all windows without waiting for pages that hang. */
  closeAll(): void {
    for (const window of this.all()) void window.close()
  }
  async end(): Promise<void> {
    await (await this.#opening.promise).close()
  }

  /** Returns what is needed to open a window of the UI. */
  async uiServices() {
    const { config, shell } = this.#needs
    const runtime = await this.#opening.promise
    return { runtime, config, displays: this.displays, openAddress: shell.openAddress }
  }

  async #openMain(): Promise<void> {
    const { lifecycle } = this.#needs
    const mainPageGone = () => void this.events.emit('mainPageGone')
    const window = await openMainWindow({
      ...(await this.uiServices()),
      background: this.#mainBackground,
      pageBegins: mainPageGone,
      onFirstShow: shown => this.events.emit('mainFirstShown', shown),
      isEnding: () => this.#isEnding || this.#isInstalling(),
      mayEnd: () => this.mayEnd(),
    })
    window.on('reloading', mainPageGone)
    window.on('crashed', mainPageGone)
    window.on('closed', () => {
      mainPageGone()
      this.#main = undefined
      // Without the main window, the user cannot return to the application.
      void lifecycle.quit()
    })
    this.#main = window
    this.events.emit('mainOpened', window)
  }
}
