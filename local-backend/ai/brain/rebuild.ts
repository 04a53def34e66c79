import { mailboxes } from '../../mail/mailboxes.ts'
import type { UserStore } from '../../store/user-store.ts'
import { persona } from './persona.ts'

const STEP_PERCENT = 30

/** The rebuild of the persona. It advances by a step each time a client asks for its progress. */
export const personaRebuild = (store: UserStore) => {
  let percent = 100
  let isHeld = false

  const findState = (): string => {
    const { all } = store.of(mailboxes)
    if (all.length === 0) return 'no_bound_mailbox'
    if (all.every(({ messages }) => messages.length === 0)) return 'insufficient_mail'
    return percent < 100 ? 'generating' : 'ready'
  }

  return {
    isRunning: () => findState() === 'generating',
    start(): void {
      percent = 0
    },
    goOn(): void {
      if (isHeld || percent === 100) return
      percent = Math.min(percent + STEP_PERCENT, 100)
      const state = store.of(persona)
      if (percent === 100) state.set({ ...state.get(), updatedAt: new Date().toISOString() })
    },
    /** Stops the rebuild at this percentage, however often a client asks. For tests. */
    holdAt(held: number): void {
      percent = held
      isHeld = true
    },
    /**
     * Describes the progress. The agent's home reads it too, because a new user's first persona is learned in
     * the same way.
     */
    describe() {
      const { all } = store.of(mailboxes)
      const state = findState()
      const isReady = state === 'ready'
      return {
        status: state === 'generating' ? 'running' : state,
        persona: {
          state,
          message_counts: Object.fromEntries(
            all.map(({ owner, messages }) => [owner.address, messages.length]),
          ),
        },
        backfill: {
          all_ready: isReady,
          per_account: all.map(({ owner, messages }) => ({
            account: owner.address,
            progress: {
              percent,
              stage_label: isReady ? null : `Reading ${owner.address}`,
              written: Math.floor((messages.length * percent) / 100),
              total: messages.length,
            },
          })),
        },
        accounts: all.map(({ owner }) => owner.address),
      }
    },
  }
}
