// Runs what starts after a sign-in, or at the start of the application for a user who is still signed in.

import { getLogger } from '#main/foundation/logger.ts'
import { type Session, userIdOf } from '#main/session/auth-context.ts'
import { type Step, startAll } from './steps.ts'

export type OpeningStep = Step &
  Readonly<{
    /** Steps that need what this step opens. They start afterwards, and never if the user has signed out meanwhile. */
    followedBy?: readonly Step[]
  }>

export type Opening = Readonly<{
  session: Session
  /** Steps for data in the user's own folder, which need the user's id. */
  mailbox: readonly OpeningStep[]
  account: readonly OpeningStep[]
  isStillSignedIn: () => boolean
}>

const log = getLogger('main')

/** Returns at once: the user sees the stored mail while everything else starts. */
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
