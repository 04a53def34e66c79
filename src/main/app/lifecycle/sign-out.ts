import { getLogger } from '#main/foundation/logger.ts'
import { finishInTurn, type Step, startAll } from './steps.ts'

export type SignOut = Readonly<{
  userId: string | undefined
  /** Withdraw what belongs to the user from the screen and from memory. All have run when this returns. */
  atOnce: readonly Step[]
  /** Close what is open. */
  inTurn: readonly Step[]
}>

/** Settles when nothing of the user is open any more. No failure leaves a later step undone. */
export const signOutEverywhere = ({ userId = 'null', atOnce, inTurn }: SignOut): Promise<void> => {
  const reportFailure = (step: string, error: unknown) =>
    getLogger('main').warn(`[App] Logout cleanup failed user_id:${userId} step:${step}`, error)
  startAll(atOnce, reportFailure)
  return finishInTurn(inTurn, reportFailure)
}
