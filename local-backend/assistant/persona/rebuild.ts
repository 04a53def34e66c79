import { mailboxes } from '../../mail/mailboxes.ts'
import type { UserStore } from '../../store/user-store.ts'

const STEP_PERCENT = 30

/** Learning everything anew goes on a step each time somebody asks how far it is. */
export const personaRebuild = (store: UserStore) => {
  let percent = 100
  return {
    isRunning: () => percent < 100,
    start(): void {
      percent = 0
    },
    goOn(): void {
      percent = Math.min(percent + STEP_PERCENT, 100)
    },
    describe() {
      const accounts = store.of(mailboxes).all.map(({ owner }) => owner.address)
      return {
        status: 'ok',
        persona: { state: percent < 100 ? 'generating' : 'ready' },
        backfill: { per_account: accounts.map(account => ({ account, progress: { percent } })) },
        accounts,
      }
    },
  }
}
