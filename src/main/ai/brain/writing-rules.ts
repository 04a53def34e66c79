// The rules by which the assistant writes in the user's name. Each answer of the server holds the whole persona, so one
// change is sent after the other: an early answer that arrives late would undo a later change.

import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import type { WritingRuleChange } from '#shared/types/email-brain.ts'
import { keepAnsweredPersona } from './answered-persona.ts'
import type { BrainContext, BrainUser } from './context.ts'
import { forgetPersonaItem } from './corrections.ts'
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
    await keepAnsweredPersona(context, user, readPersona(answer), corrections)
    report()
  }

  return {
    addWritingRule: ({ text }: Readonly<{ text: string }>) =>
      inTurn(user =>
        keepAnswer(user, user.api.addWritingRule({ text }), () =>
          trackEvent('emailbrain_writing_rule_added', { text_length: text.length }),
        ),
      ),
    /** The server refuses another text for a rule that the assistant has found by itself. */
    setWritingRule: (change: WritingRuleChange) =>
      inTurn(user =>
        keepAnswer(user, user.api.setWritingRule(change), () =>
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
