// Reads the current version of a rule from the server.

import { callMain } from '#renderer/core/bridge.ts'
import type { EmailSkill } from '#shared/types/email-brain.ts'
import type { EmailRuleTarget } from './seed-lines.ts'

type LiveRule = Readonly<{
  /** The server's record of a mail rule. Null for a skill of the agent. */
  skill: EmailSkill | null
  body: string
}>

/** "missing": the server no longer has the rule. */
export type RuleReadProblem = 'network' | 'missing'

/** Reads the revision before the definition. A newer revision would let a save undo a change that was made in between. */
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
