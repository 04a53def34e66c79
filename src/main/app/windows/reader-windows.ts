// Opens windows that show one message beside the main window, at most one for each conversation.

import { envProvider } from '#main/foundation/env-provider.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { Displays } from '#platform/system/displays.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { EmailDetailInit } from '#shared/types/window-start.ts'
import { openUiWindow, type UiWindowServices } from './ui-window.ts'
import { attachWindowStateTracker, loadDetailWindowOptions } from './window-bounds.ts'
import {
  DETAIL_MIN_HEIGHT,
  DETAIL_MIN_WIDTH,
  DETAIL_WINDOW_CASCADE_PX,
  emailDetailWindowKey,
} from './window-policies.ts'

type CloseReason = 'user' | 'logout' | 'account_removed' | 'email_gone'

type Entry = { readonly accountId: string; readonly window: PlatformWindow; closeReason: CloseReason | null }

/** The open reader windows, and why each one is about to close. */
export class EmailDetailWindowRegistry {
  readonly #entries = new Map<string, Entry>()

  get size(): number {
    return this.#entries.size
  }

  find(init: EmailDetailInit): PlatformWindow | null {
    const key = emailDetailWindowKey(init)
    const window = this.#entries.get(key)?.window
    if (!window?.isClosed()) return window ?? null
    this.#entries.delete(key)
    return null
  }

  register(init: EmailDetailInit, window: PlatformWindow): void {
    this.#entries.set(emailDetailWindowKey(init), { accountId: init.accountId, window, closeReason: null })
  }

  /** Removes a closed window, and returns why it has closed. */
  release(window: PlatformWindow): CloseReason {
    const [key, entry] = [...this.#entries].find(([, entry]) => entry.window === window) ?? []
    if (key !== undefined) this.#entries.delete(key)
    return entry?.closeReason ?? 'user'
  }

  /** Returns false for an unknown window. */
  armClose(window: PlatformWindow, reason: CloseReason): boolean {
    const entry = [...this.#entries.values()].find(entry => entry.window === window)
    if (entry) entry.closeReason = reason
    return entry !== undefined
  }

  /** Closes the matching windows and returns their number. Each is removed when it has closed. */
  closeWhere(reason: CloseReason, accepts: (entry: Readonly<Entry>) => boolean = () => true): number {
    const entries = [...this.#entries].filter(([, entry]) => accepts(entry))
    for (const [key, entry] of entries) {
      entry.closeReason = reason
      if (entry.window.isClosed()) this.#entries.delete(key)
      else void entry.window.close()
    }
    return entries.length
  }

  cascadeOffset(): number {
    const live = [...this.#entries.values()].filter(({ window }) => !window.isClosed())
    return DETAIL_WINDOW_CASCADE_PX * live.length
  }
}

type ReaderServices = UiWindowServices &
  Readonly<{
    displays: Pick<Displays, 'isOnScreen' | 'readWorkAreas'>
    config: Pick<UserConfigStore, 'getDetailWindowBounds' | 'setDetailWindowBounds'>
  }>

type ReaderNeeds = Readonly<{
  services: () => Promise<ReaderServices>
  isAccountKnown: (accountId: string) => boolean
  onOpened: (window: PlatformWindow) => void
}>

const log = getLogger('main')

export class ReaderWindows {
  readonly #needs: ReaderNeeds
  readonly #registry = new EmailDetailWindowRegistry()
  /** What each window shows. Its page reads this whenever it loads. */
  readonly #starts = new WeakMap<PlatformWindow, { emailDetailInit: EmailDetailInit }>()
  #earlier: Promise<unknown> = Promise.resolve()
  /** Replaced at each sign-out. */
  #era = {}

  constructor(needs: ReaderNeeds) {
    this.#needs = needs
  }

  /** Opens one window at a time: that takes a while, and the next request may be for the same conversation. */
  openEmailDetailWindow(init: EmailDetailInit, source: string): Promise<PlatformWindow> {
    const era = this.#era
    const opened = this.#earlier.then(() => {
      if (era !== this.#era) throw new Error('The user has signed out')
      return this.#focus(init, source) ?? this.#open(init, source)
    })
    this.#earlier = opened.catch(() => undefined)
    return opened
  }

  /** Closes a window whose message is gone. */
  closeEmailDetailWindow(window: PlatformWindow, reason: CloseReason): Promise<void> {
    this.#registry.armClose(window, reason)
    return window.close()
  }

  closeForSignOut(): void {
    this.#era = {}
    this.#registry.closeWhere('logout')
  }

  closeUnknownAccounts(): void {
    this.#registry.closeWhere('account_removed', ({ accountId }) => !this.#needs.isAccountKnown(accountId))
  }

  #focus(init: EmailDetailInit, source: string): PlatformWindow | undefined {
    const window = this.#registry.find(init)
    if (!window) return undefined
    void window.show()
    void this.#showMessage(window, init)
    trackEvent('mail_detail_window_opened', { source, reused: true })
    log.info('[App] Email detail window focused', { accountId: init.accountId, source })
    return window
  }

  /** Shows another message of the conversation in an open window. */
  async #showMessage(window: PlatformWindow, init: EmailDetailInit): Promise<void> {
    const start = this.#starts.get(window)
    if (!start || start.emailDetailInit.emailId === init.emailId) return
    start.emailDetailInit = init
    await window.reload()
  }

  async #open(init: EmailDetailInit, source: string): Promise<PlatformWindow> {
    const era = this.#era
    const services = await this.#needs.services()
    const { config, displays } = services
    const start = { emailDetailInit: init }
    const window = await openUiWindow(services, {
      ...(await loadDetailWindowOptions(
        config.getDetailWindowBounds(),
        displays,
        this.#registry.cascadeOffset(),
      )),
      minimumSize: { width: DETAIL_MIN_WIDTH, height: DETAIL_MIN_HEIGHT },
      page: '/index.html?emailDetail=1',
      title: envProvider.appName,
      start,
    })
    this.#starts.set(window, start)
    attachWindowStateTracker(window, config.setDetailWindowBounds)
    this.#registry.register(init, window)
    this.#needs.onOpened(window)
    window.on('closed', () => {
      const reason = this.#registry.release(window)
      trackEvent('mail_detail_window_closed', { reason })
      log.info('[App] Email detail window closed', { reason })
    })
    trackEvent('mail_detail_window_opened', { source, reused: false })
    log.info('[App] Email detail window opened', {
      accountId: init.accountId,
      source,
      openWindows: this.#registry.size,
    })
    // The user may have signed out, or removed the account, while the window opened.
    if (era !== this.#era) this.#registry.closeWhere('logout', entry => entry.window === window)
    else this.closeUnknownAccounts()
    return window
  }
}
