import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { PersonaEnvelope } from '#shared/types/email-brain.ts'
import type { BrainContext, BrainUser } from './context.ts'
import { hasContent } from './persona-answer.ts'

const log = taggedLog('[EmailBrain]')

/**
 * Stores the persona that the server returns after a change. `corrections` is their number when the change was sent. If
 * the user has made another one since, the answer is out of date and could bring back what they have deleted; then
 * everything is read again.
 */
export const storeReturnedPersona = async (
  { changePersona, refresh }: BrainContext,
  user: BrainUser,
  persona: PersonaEnvelope,
  corrections: number,
): Promise<void> => {
  const isEmpty = !hasContent(persona)
  const isKept = await changePersona(user, () => {
    if (isEmpty || user.corrections !== corrections) return undefined
    user.corrections += 1
    return { persona, fetchedAt: Date.now() }
  })
  if (isKept || user.over.aborted) return
  log.info('answer dropped', { empty: isEmpty, corrections, now: user.corrections })
  user.needsRefresh = true
  void refresh('open')
}
