// Keeps what the user has said until an agent has received it. Conversations without a connection are kept in memory,
// and all of them on the disk.

import { type Clock, SingleTimer } from '#main/foundation/clock.ts'
import type { Remains, UndeliveredMessages, UndeliveredMessagesFile } from './undelivered-messages.ts'

type Needs = Readonly<{
  clock: Clock
  /** Without this file, everything is lost when the application ends. */
  file: UndeliveredMessagesFile | undefined
  /** Returns what the conversations with a connection would leave. */
  readOpen: () => UndeliveredMessages
}>

/** Usually the agent has confirmed everything by then. */
const STORING_DELAY_MS = 1000
const STORING_RETRY_MS = 5000

const NO_WORDS = '[]'
/** Marks the content of the file as unknown after a failed write. */
const UNKNOWN_WORDS = ''

export class UndeliveredBuffer {
  readonly #needs: Needs
  /** What closed conversations have left, by project, until they are opened again. */
  readonly #remains = new Map<string, Remains>()
  #user: string | undefined
  /** Undefined until the user's file was read, which must not be replaced before that. */
  #stored: string | undefined
  #storing: Promise<boolean> | undefined
  readonly #timer: SingleTimer

  constructor(needs: Needs) {
    this.#needs = needs
    this.#timer = new SingleTimer(needs.clock)
  }

  /** Restores what the agent had not received when the application ended. */
  async openForUser(userId: string): Promise<void> {
    const { file } = this.#needs
    if (!file) return
    file.openForUser(userId)
    this.#user = userId
    const words = await file.read()
    if (!words || this.#user !== userId) return
    for (const [projectId, remains] of words)
      if (!this.#remains.has(projectId)) this.#remains.set(projectId, remains)
    this.#stored = JSON.stringify([...words])
    this.note()
  }

  keep(projectId: string, remains: Remains): void {
    if (hasContent(remains)) this.#remains.set(projectId, remains)
  }

  take(projectId: string): Remains | undefined {
    const remains = this.#remains.get(projectId)
    this.#remains.delete(projectId)
    return remains
  }

  /**
   * Called whenever the user has said something. If the file contains messages it is written at once, because those
   * that were received must not be sent again.
   */
  note(): void {
    if (this.#stored === undefined) return
    if (this.#stored !== NO_WORDS) void this.#store()
    else if (!this.#timer.isArmed) this.#timer.arm(STORING_DELAY_MS, () => void this.#store())
  }

  /** Resolves when everything that the agent has not received is stored. */
  async storeNoted(): Promise<void> {
    if (this.#timer.isArmed) {
      this.#timer.cancel()
      await this.#store()
    } else await this.#storing
  }

  /** Ends the work for this user. Resolves when everything is stored. */
  close(): Promise<void> {
    const stored = this.#store()
    this.#stored = undefined
    this.#user = undefined
    this.#timer.cancel()
    this.#needs.file?.close()
    this.#remains.clear()
    return stored
  }

  async #store(): Promise<void> {
    if (this.#stored === undefined) return
    const open = [...this.#needs.readOpen()].filter(([, remains]) => hasContent(remains))
    const words: UndeliveredMessages = new Map([...this.#remains, ...open])
    const text = JSON.stringify([...words])
    if (text !== this.#stored) {
      this.#stored = text
      this.#storing = this.#needs.file?.write(words)
    }
    if ((await this.#storing) !== false || this.#stored !== text) return
    this.#stored = UNKNOWN_WORDS
    this.#timer.arm(STORING_RETRY_MS, () => void this.#store())
  }
}

const hasContent = ({ said, answers, ask, refusedAsk }: Remains): boolean =>
  said.length + answers.length > 0 || (ask ?? refusedAsk) !== undefined
