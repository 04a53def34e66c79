/*
 * Plays a rebuild as a percentage that `start` sets to 0 and `goOn` raises, while `describe`
 * reports it with a state that depends on the mailboxes too.
 */
import { mailboxes } from '../../mail/mailboxes.ts'
import type { UserStore } from '../../store/user-store.ts'

const STEP_PERCENT = 30

/** Learning everything anew goes on a step each time somebody asks how far it is. */
export const personaRebuild = (store: UserStore) => {
  let percent = 100

  const findState = (): string => {
    const { all } = store.of(mailboxes)
    // Comes first, because `every` below is also true for an empty list.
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
      // Goes 0, 30, 60, 90, 100: the fourth call ends the run.
      percent = Math.min(percent + STEP_PERCENT, 100)
    },
    describe() {
      const accounts = store.of(mailboxes).all.map(({ owner }) => owner.address)
      return {
        status: 'ok',
        persona: { state: findState() },
        backfill: { per_account: accounts.map(account => ({ account, progress: { percent } })) },
        accounts,
      }
    },
  }
}
