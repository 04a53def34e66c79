// Sends commands and notices to the UI of the main window. They wait while it cannot handle them: during the start,
// after a sign-out, and while its page is loading.

import { getLogger } from '#main/foundation/logger.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { InboxAction } from '#shared/types/window-start.ts'
import { pushEvent } from '../bridge/push-event.ts'

type InboxCollaborators = Readonly<{
  mainWindow: () => PlatformWindow | undefined
  followLink: (link: string) => void
}>

const log = getLogger('main')

export class InboxActions {
  readonly #collaborators: InboxCollaborators
  #isListening = false
  #waiting: readonly ((window: PlatformWindow) => void)[] = []
  #startLink: string | undefined

  constructor(collaborators: InboxCollaborators) {
    this.#collaborators = collaborators
  }

  dispatch(action: InboxAction): void {
    this.#send(window => pushEvent([window], 'inbox', 'onAction', action))
  }

  /** Opens a message on top of what the window shows. */
  openEmailReaderModal(emailId: string, accountId: string): void {
    this.#send(window => pushEvent([window], 'app', 'onOpenEmailModal', { emailId, accountId }))
  }

  /** For a notice that only the mail screen shows. `tell` has to check whether the notice is still valid. */
  whenListening(tell: () => void): void {
    this.#send(tell)
  }

  /** Keeps the link that has started the application until the UI can follow it. */
  holdStartLink(link: string): void {
    log.info('[App] Cold-start deep link buffered')
    this.#startLink = link
    if (this.#isListening) this.#followStartLink()
  }

  /** Called when the UI is ready for commands. */
  resume(): void {
    this.#isListening = true
    const count = this.#waiting.length
    if (this.#deliver() && count > 0) log.info('[App] Flushed pending inbox actions', { count })
    this.#followStartLink()
  }

  /** Called when the UI cannot handle commands, until `resume`. */
  pause(): void {
    this.#isListening = false
  }

  #send(push: (window: PlatformWindow) => void): void {
    this.#waiting = [...this.#waiting, push]
    this.#deliver()
  }

  #deliver(): boolean {
    const window = this.#collaborators.mainWindow()
    if (!this.#isListening || !window || window.isClosed()) return false
    const pushes = this.#waiting
    this.#waiting = []
    for (const push of pushes) push(window)
    return true
  }

  #followStartLink(): void {
    const link = this.#startLink
    if (!link) return
    this.#startLink = undefined
    log.info('[App] Flushing cold-start deep link')
    this.#collaborators.followLink(link)
  }
}
