// Manages the rules by which the assistant writes in the user's name. Each answer of the server contains the whole
// persona, so changes are sent one after the other: an early answer that arrives late would undo a later change.

import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { recordOf, type WireRecord, wireList } from '#shared/read-fields.ts'
import type { PersonaEnvelope, WritingRuleChange } from '#shared/types/email-brain.ts'
import { storeReturnedPersona } from './answered-persona.ts'
import { isAnswerLost } from './api-errors.ts'
import type { BrainContext, BrainUser } from './context.ts'
import { forgetPersonaItem, requestOrRefresh } from './corrections.ts'
import { readPersona } from './persona-answer.ts'

const WRITING_RULES_SECTION = 'how-you-write'

export const writingRuleOperations = (context: BrainContext) => {
  const takeTurn = oneAtATime()

  const inTurn = async (change: (user: BrainUser) => Promise<void>): Promise<void> => {
    const user = context.requireUser()
    return takeTurn(async () => {
      if (user.over.aborted)
        throw new Error('Writing-rule mutation cancelled because the active account changed')
      return change(user)
    })
  }

  const keepAnswer = async (
    user: BrainUser,
    request: Promise<WireRecord>,
    report: () => void,
  ): Promise<void> => {
    const { corrections } = user
    const answer = await request
    if (user.over.aborted) return
    await storeReturnedPersona(context, user, readPersona(answer), corrections)
    report()
  }

  return {
    addWritingRule: ({ text }: Readonly<{ text: string }>) =>
      inTurn(user =>
        keepAnswer(user, addOnce(context, user, text), () =>
          trackEvent('emailbrain_writing_rule_added', { text_length: text.length }),
        ),
      ),
    /** The server does not change the text of a rule that the assistant has found by itself. */
    setWritingRule: (change: WritingRuleChange) =>
      inTurn(user =>
        keepAnswer(user, requestOrRefresh(context, user, user.api.setWritingRule(change)), () =>
          trackEvent('emailbrain_writing_rule_updated', {
            text_updated: change.text !== undefined,
            enabled_updated: change.enabled !== undefined,
          }),
        ),
      ),
    deleteWritingRule: ({ itemId }: Readonly<{ itemId: string }>) =>
      inTurn(user => forgetPersonaItem(context, user, { sectionId: WRITING_RULES_SECTION, itemId })),
  }
}

/**
 * Adds a rule. If the answer was lost, the persona shows whether the rule is there, because after a failure the user
 * would add it again.
 */
const addOnce = async ({ cache }: BrainContext, { api }: BrainUser, text: string): Promise<WireRecord> => {
  const { persona: before } = await cache.read()
  try {
    return await api.addWritingRule({ text })
  } catch (error) {
    const answer = isAnswerLost(error) && before && (await api.getPersona().catch(() => null))
    if (answer && countRules(readPersona(answer), text) > countRules(before, text)) return answer
    throw error
  }
}

const countRules = ({ profile }: PersonaEnvelope, text: string): number => {
  const section = profile?.sections.map(recordOf).find(({ id }) => id === WRITING_RULES_SECTION)
  return wireList(section?.rows).filter(row => recordOf(row).value === text).length
}
