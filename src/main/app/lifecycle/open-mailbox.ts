// What starts when somebody has signed in, or was still signed in at the start of the application.

import { getLogger } from '#main/foundation/logger.ts'
import { type Session, userIdOf } from '#main/session/auth-context.ts'
import { type Step, startAll } from './steps.ts'

export type OpeningStep = Step &
  Readonly<{
    /** Lives in what this step opens: starts when that is open, and never after the user has signed out meanwhile. */
    followedBy?: readonly Step[]
  }>

export type Opening = Readonly<{
  session: Session
  /** Keep their data in a folder of the user's own, so that they need a name for it. */
  mailbox: readonly OpeningStep[]
  account: readonly OpeningStep[]
  isStillSignedIn: () => boolean
}>

const log = getLogger('main')

/** Waits for nothing: the user sees the mail of the last time while all of this goes on. */
export const openMailboxForSession = ({ session, mailbox, account, isStillSignedIn }: Opening): void => {
  const userId = userIdOf(session)
  if (!userId) log.warn('[App] openMailbox skipped reason:empty_user_id')
  const steps = [...(userId ? mailbox : []), ...account]
  startAll(
    steps.map(({ name, run, followedBy = [] }) => ({
      name,
      run: async () => {
        await run()
        if (isStillSignedIn()) startAll(followedBy, reportFailure(userId))
      },
    })),
    reportFailure(userId),
  )
}

const reportFailure = (userId: string) => (step: string, error: unknown) =>
  log.error('[App] openMailbox failed', { userId, step }, error)
