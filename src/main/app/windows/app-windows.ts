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
import { mayLose } from '../lifecycle/lost-words-question.ts'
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
  /** For those who follow the main window's own events, such as its focus. */
  mainOpened: [window: PlatformWindow]
  /** Its user sees it for the first time. */
  mainFirstShown: [window: PlatformWindow]
  /** It was asked to the front again. */
  mainShown: []
  /** Which mailboxes there are, or what they may do. */
  accountsChanged: []
  /** How much unread mail there is, maybe. */
  unreadChanged: []
  /** The UI of the main window is gone or begins anew. */
  mainPageGone: []
}

const log = getLogger('main')

/** The windows of the application, and what draws them. */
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

  /** Apart from the constructor, because the services that answer the pages need the windows themselves. */
  startRuntime(pageServices: PageServices, drainDraftWrites: FlushCollaborators['drainMain']): void {
    const { config, lifecycle, browserLaunch } = this.#needs
    this.#draftDrain.resolve(drainDraftWrites)
    this.#opening.resolve(openRuntime({ ...pageServices, lifecycle, browserLaunch }))
    void this.#opening.promise.then(runtime => {
      this.#runtime = runtime
    })
    // Some systems have to run a program for the answer. Asked for now, it is there when the browser is.
    this.#mainBackground = windowBackground({ config, displays: this.displays })
  }

  all(): readonly PlatformWindow[] {
    return this.#runtime?.windows() ?? []
  }
  main(): PlatformWindow | undefined {
    return this.#main
  }
  /** It can clear what pages have stored only while a window is there. */
  async webSession(): Promise<WebSession> {
    await this.openMain()
    return (await this.#opening.promise).webSession
  }
  /** A question that comes first waits for the window that draws it. */
  readonly showMessageBox: ShowMessageBox = async (options, parent) => {
    await this.openMain()
    return (await this.#opening.promise).showMessageBox(options, parent)
  }
  readonly renderPdf = async (document: PrintableDocument): Promise<Uint8Array> =>
    (await this.#opening.promise).renderPdf(document, fetchRemotePicture)
  readonly print: PrintDocument = async (...order) => (await this.#opening.promise).print(...order)

  /** Settles when the main window is there. It is opened only once. */
  openMain(): Promise<void> {
    this.#mainOpening ??= this.#openMain().catch((error: unknown) => {
      // Who quits during the start takes the browser away from under the window.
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

  /** After each change of the theme. */
  async syncBackground(): Promise<void> {
    await syncWindowBackground(this.all(), { config: this.#needs.config, displays: this.displays })
  }

  /** Before the quit, before the main window closes, and before a sign-out or the removal of a mailbox. Never rejects. */
  async flushDrafts(
    reason: 'before_quit' | 'sign_out' | 'account_removal' | typeof QUESTION_FOLLOWS = 'before_quit',
  ): Promise<FlushResult> {
    return flushDraftsForQuit(() => this.all(), await this.#draftDrain.promise, reason)
  }
  /** When the user ends the application. Asks them first if mail would be lost. */
  mayEnd(): Promise<boolean> {
    this.#endQuestion ??= this.#askBeforeLoss().finally(() => {
      this.#endQuestion = undefined
    })
    return this.#endQuestion
  }
  async #askBeforeLoss(): Promise<boolean> {
    const { loss } = await this.flushDrafts(QUESTION_FOLLOWS)
    if (!loss || this.#isEnding) return true
    // It can be hidden, and the question with it.
    this.showMain()
    if (!(await mayLose(loss, this.showMessageBox))) return false
    // The window may close before the quit asks it for the last time.
    await this.flushDrafts()
    return true
  }
  /** From now on a window that is asked to close does so. */
  prepareEnd(): void {
    this.#isEnding = true
  }
  /** So does the main window while a new version is being installed. */
  closeDuringInstallation(isInstalling: () => boolean): void {
    this.#isInstalling = isInstalling
  }
  /** Lets them disappear. Nobody waits for a page that hangs. */
  closeAll(): void {
    for (const window of this.all()) void window.close()
  }
  async end(): Promise<void> {
    await (await this.#opening.promise).close()
  }

  /** What opens a window of the UI. */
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
      // Only the main window can bring the application back to its user.
      void lifecycle.quit()
    })
    this.#main = window
    this.events.emit('mainOpened', window)
  }
}
