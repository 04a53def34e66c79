/** Why the feed must not keep a connection: the window is hidden, the machine sleeps, or its screen is locked. */
type PauseSource = 'window' | 'suspend' | 'lock'

type GateEvents = Readonly<{
  paused(reason: string): void
  resumed(reason: string): void
  /** Called when one reason for a pause has ended, but another still applies. */
  stillPaused(reason: string, holding: string): void
}>

/**
 * Decides whether the feed is paused. Reports come in any order and more than once, so only the set of current reasons
 * counts.
 */
export class FeedGate {
  readonly #events: GateEvents
  readonly #holding = new Set<PauseSource>()

  constructor(events: GateEvents) {
    this.#events = events
  }

  get isPaused(): boolean {
    return this.#holding.size > 0
  }

  setWindowVisible(isVisible: boolean, reason: string): void {
    this.#change(reason, () => {
      this.#set('window', isVisible)
      if (!isVisible || reason !== 'focus') return
      // The end of a sleep is not always reported. If the window is visible, the screen cannot be locked either.
      this.#holding.delete('suspend')
      this.#holding.delete('lock')
    })
  }

  setSystemActive(source: 'suspend' | 'lock', isActive: boolean): void {
    const reasons = { suspend: ['os_suspend', 'os_resume'], lock: ['os_lock', 'os_unlock'] } as const
    this.#change(reasons[source][isActive ? 1 : 0], () => this.#set(source, isActive))
  }

  #set(source: PauseSource, isActive: boolean): void {
    if (isActive) this.#holding.delete(source)
    else this.#holding.add(source)
  }

  #change(reason: string, change: () => void): void {
    const before = this.#holding.size
    change()
    const after = this.#holding.size
    if (before > 0 && after === 0) this.#events.resumed(reason)
    else if (before === 0 && after > 0) this.#events.paused(reason)
    else if (after < before) this.#events.stillPaused(reason, [...this.#holding].join(','))
  }
}
