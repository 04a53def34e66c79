// A rule as the server has it now.

import { callMain } from '#renderer/core/bridge.ts'
import type { EmailSkill } from '#shared/types/email-brain.ts'
import type { EmailRuleTarget } from './seed-lines.ts'

type LiveRule = Readonly<{
  /** What the server knows about a rule for mail. Null for a skill of the agent. */
  skill: EmailSkill | null
  body: string
}>

/** "missing": the server no longer has the rule. */
export type RuleReadProblem = 'network' | 'missing'

/** The revision is read before the definition: newer, it would let a save undo what somebody has changed in between. */
export const readLiveRule = async ({
  slug,
  source,
  ownerDorovId,
}: Pick<EmailRuleTarget, 'slug' | 'source' | 'ownerDorovId'>): Promise<LiveRule | RuleReadProblem> => {
  let skill: EmailSkill | null = null
  if (source === 'email') {
    const skills = await callMain(main => main.emailBrain?.getSkills())
    if (!skills.success) return 'network'
    skill = skills.data.find(one => one.slug === slug) ?? null
    if (!skill) return 'missing'
  }
  const body = await callMain(main => main.nativeAgent?.homeSkillBody({ slug, ownerDorovId }))
  return body.success && body.data.trim() ? { skill, body: body.data } : 'network'
}
