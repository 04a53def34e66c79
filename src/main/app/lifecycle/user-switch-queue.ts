import { type Opening, openMailboxForSession } from './open-mailbox.ts'
import { type SignOut, signOutEverywhere } from './sign-out.ts'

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
