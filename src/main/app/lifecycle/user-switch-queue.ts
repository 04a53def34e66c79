import { getLogger } from '#main/foundation/logger.ts'
import { type Opening, openMailboxForSession } from './open-mailbox.ts'
import { finishInTurn, type Step, startAll } from './steps.ts'

type SignOut = Readonly<{
  userId: string | undefined
  /** Steps that remove the user's data from the screen and from memory. All of them have started when this returns. */
  atOnce: readonly Step[]
  /** Steps that close what is open. */
  inTurn: readonly Step[]
}>

/** Serves one user after the other: nothing is opened before everything of the previous users is closed. */
export class UserSwitchQueue {
  #lastClosed: Promise<void> = Promise.resolve()

  /** Resolves when everything has started. Nothing starts for a user who has signed out again by then. */
  async open(opening: Opening): Promise<void> {
    await this.#lastClosed
    if (opening.isStillSignedIn()) openMailboxForSession(opening)
  }

  /** Waits for the previous sign-out, which may still be running. */
  close({ inTurn, ...signOut }: SignOut): void {
    const before = this.#lastClosed
    const earlierSignOut = { name: 'earlier sign-out', run: () => before }
    this.#lastClosed = signOutEverywhere({ ...signOut, inTurn: [earlierSignOut, ...inTurn] })
  }
}

/** Resolves when everything of the user is closed. A failure does not prevent later steps. */
export const signOutEverywhere = ({ userId = 'null', atOnce, inTurn }: SignOut): Promise<void> => {
  const reportFailure = (step: string, error: unknown) =>
    getLogger('main').warn('[App] Logout cleanup failed', { userId, step }, error)
  startAll(atOnce, reportFailure)
  return finishInTurn(inTurn, reportFailure)
}
