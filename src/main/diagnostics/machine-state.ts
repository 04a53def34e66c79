import { isRecent } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { Power, PowerEvent } from '#platform/system/power.ts'
import { RESUME_GRACE_MS } from './watch-rules.ts'

const log = getLogger('main')

/** Whether the machine sleeps, has just woken up, or is locked. */
export class MachineState {
  isSuspended = false
  isScreenLocked = false
  #lastResumeMs: number | undefined

  /** Follows the system's power events. `onWake` is called at the end of each sleep. */
  follow(power: Pick<Power, 'on'>, onWake: (nowMs: number) => void): void {
    const wakeUp = () => {
      const now = Date.now()
      this.noteResume(now)
      onWake(now)
    }
    const listen = (event: PowerEvent, words: string, act?: () => void) =>
      power.on(event, () => {
        log.info(`[Power] ${words}`)
        act?.()
      })
    listen('suspend', 'suspend', () => {
      this.isSuspended = true
    })
    listen('resume', 'resume', wakeUp)
    listen('battery', 'on-battery')
    listen('mains', 'on-ac')
    listen('lock', 'lock-screen', () => {
      this.isScreenLocked = true
    })
    // Some systems freeze processes while the screen is locked.
    listen('unlock', 'unlock-screen', () => {
      this.isScreenLocked = false
      wakeUp()
    })
  }

  noteResume(nowMs: number): void {
    this.isSuspended = false
    this.#lastResumeMs = nowMs
  }

  isInResumeGrace(nowMs: number): boolean {
    return this.#lastResumeMs !== undefined && isRecent(this.#lastResumeMs, nowMs, RESUME_GRACE_MS)
  }

  /** Returns -1 when the machine has not slept in this run. */
  sinceResumeS(nowMs: number): number {
    return this.#lastResumeMs === undefined
      ? -1
      : Math.max(0, Math.floor((nowMs - this.#lastResumeMs) / 1000))
  }
}
