import { getLogger } from '#main/foundation/logger.ts'
import { type Opening, openMailboxForSession } from './open-mailbox.ts'
import { finishInTurn, type Step, startAll } from './steps.ts'

type SignOut = Readonly<{
  userId: string | undefined
  /** Withdraw what belongs to the user from the screen and from memory. All have run when this returns. */
  atOnce: readonly Step[]
  /** Close what is open. */
  inTurn: readonly Step[]
}>

/** One user after the other: nothing opens before everything of the users before has closed. */
export class UserSwitchQueue {
  #lastClosed: Promise<void> = Promise.resolve()

  /** Settles when all has started. Nothing does for a user who has signed out again by then. */
  async open(opening: Opening): Promise<void> {
    await this.#lastClosed
    if (opening.isStillSignedIn()) openMailboxForSession(opening)
  }

  /** Somebody can sign out again while the sign-out before still runs. */
  close({ inTurn, ...signOut }: SignOut): void {
    const before = this.#lastClosed
    const earlierSignOut = { name: 'earlier sign-out', run: () => before }
    this.#lastClosed = signOutEverywhere({ ...signOut, inTurn: [earlierSignOut, ...inTurn] })
  }
}

/** Settles when nothing of the user is open any more. No failure leaves a later step undone. */
export const signOutEverywhere = ({ userId = 'null', atOnce, inTurn }: SignOut): Promise<void> => {
  const reportFailure = (step: string, error: unknown) =>
    getLogger('main').warn('[App] Logout cleanup failed', { userId, step }, error)
  startAll(atOnce, reportFailure)
  return finishInTurn(inTurn, reportFailure)
}
