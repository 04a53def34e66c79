// Joins the user's skills into one list. Two backends keep them: one those that work on mail, the other those that the
// user has written.

import { resolveIcon, type SkillIconKind } from '#renderer/agent/skill-icon-kind.ts'
import type { CustomSkill } from '#renderer/agent/skills-store.ts'
import type { SkillSchedule } from '#shared/types/agent-home.ts'
import type { EmailSkill, LocaleTexts } from '#shared/types/email-brain.ts'

export type SkillSource = 'email' | 'sandbox'

export type UnifiedSkillRow = Readonly<{
  source: SkillSource
  slug: string
  /** Made of the source and the slug. */
  rowKey: string
  displayName: string
  displayNameI18n: LocaleTexts | null
  /** What the skill does; may be empty. */
  sub: string
  subI18n: LocaleTexts | null
  /** Describes for which mail the skill runs automatically. Only skills for mail have this text. */
  triggerSummary: string
  triggerSummaryStatus: EmailSkill['triggerSummaryStatus']
  triggerSummarySource: EmailSkill['triggerSummarySource']
  triggerSummaryDisplay: string
  enabled: boolean
  autoExecute: boolean
  schedule: SkillSchedule | null
  icon: SkillIconKind
}>

export type RunMode = 'on_demand' | 'auto_run' | 'scheduled'

/** Builds the list. A skill that both backends have shows once, as the one for mail. */
export const buildUnifiedSkillsList = (
  emailSkills: readonly EmailSkill[],
  customSkills: readonly CustomSkill[],
): readonly UnifiedSkillRow[] => {
  const emailSlugs = new Set(emailSkills.map(({ slug }) => slug))
  return [
    ...emailSkills.map(emailRow),
    ...customSkills.filter(({ id }) => !emailSlugs.has(id)).map(sandboxRow),
  ]
}

/** Returns how a skill runs. A paused schedule still counts as one: the skill does not run by itself then. */
export const resolveRunMode = ({
  schedule,
  autoExecute,
}: Readonly<{ schedule?: SkillSchedule | null | undefined; autoExecute: boolean }>): RunMode => {
  if (schedule) return 'scheduled'
  return autoExecute ? 'auto_run' : 'on_demand'
}

export const hasActiveSchedule = ({ schedule }: Pick<UnifiedSkillRow, 'schedule'>): boolean =>
  schedule?.isActive === true

const emailRow = (skill: EmailSkill): UnifiedSkillRow => ({
  source: 'email',
  slug: skill.slug,
  rowKey: `email:${skill.slug}`,
  displayName: skill.displayName,
  displayNameI18n: skill.displayNameI18n ?? null,
  sub: skill.description,
  subI18n: skill.descriptionI18n ?? null,
  triggerSummary: skill.triggerSummary,
  triggerSummaryStatus: skill.triggerSummaryStatus,
  triggerSummarySource: skill.triggerSummarySource,
  triggerSummaryDisplay: skill.triggerSummary.trim(),
  enabled: skill.enabled,
  autoExecute: skill.autoExecute,
  schedule: skill.schedule ?? null,
  icon: resolveIcon(skill.slug, null, skill.displayName),
})

const sandboxRow = (skill: CustomSkill): UnifiedSkillRow => ({
  source: 'sandbox',
  slug: skill.id,
  rowKey: `sandbox:${skill.id}`,
  displayName: skill.label,
  displayNameI18n: skill.labelI18n,
  sub: skill.sub,
  subI18n: null,
  triggerSummary: '',
  triggerSummaryStatus: 'ready',
  triggerSummarySource: 'auto',
  triggerSummaryDisplay: '',
  enabled: skill.enabled,
  autoExecute: skill.autoExecute,
  schedule: skill.schedule,
  icon: skill.icon,
})
