// Manages what the assistant can do with the user's mail: when asked, by itself, or at fixed times.

import { SkillsApiError } from '#shared/agent/skill-errors.ts'
import { textOf } from '#shared/outside-values.ts'
import { filledText, recordOf, type WireRecord, wireList } from '#shared/read-fields.ts'
import type {
  EmailSkill,
  EmailSkillSchedule,
  LibrarySkillCard,
  TriggerSummaryStatus,
} from '#shared/types/email-brain.ts'
import { skillsError } from '../api-errors.ts'
import type { BrainContext } from '../context.ts'
import { _i18nMap, _normalizeSkillSchedule } from './skill-records.ts'

type OneSkill = Readonly<{ slug: string }>
/**
 * Leaving out emailDelivery keeps the delivery that is already set, which is different from
 * passing false.
 */
type ScheduleChange = OneSkill &
  Readonly<{
    scheduleConfig: WireRecord
    timeZoneCity: string
    emailDelivery?: boolean
    emailDeliveryAccounts?: readonly string[] | null
  }>

const ALREADY_INSTALLED = 'already_installed'

/**
 * Each operation asks for the user when it is called, not once at the start, so it works with the
 * user of that moment.
 */
export const skillOperations = ({ requireUser }: BrainContext) => ({
  /** Throws after a refusal, because users would take a missing skill for a deleted one. */
  async getSkills(): Promise<readonly EmailSkill[]> {
    // This call hands back the status with the data, so a refusal must be recognised here. The
    // other operations get a finished result or an error.
    const { status, data } = await requireUser().api.getSkills()
    // Without a record it was not the server's answer.
    if (status < 200 || status > 299 || !data) throw skillsError('list')({ ok: false, status, data })
    // readSkill returns an array of one or none, so flatMap drops an unreadable entry and keeps
    // the rest of the list.
    return wireList(data.skills).flatMap(readSkill)
  },
  async getLibrarySkills(): Promise<readonly LibrarySkillCard[]> {
    const { skills } = await requireUser().api.getLibrarySkills()
    return wireList(skills).flatMap(readLibraryCard)
  },

  // May be repeated: the wanted state is reached whether this call or an earlier one installed the
  // skill.
  async installLibrarySkill({
    publisherDorovId,
    slug,
  }: OneSkill & Readonly<{ publisherDorovId: string }>): Promise<void> {
    try {
      await requireUser().api.installLibrarySkill(publisherDorovId, slug)
    } catch (error) {
      // Any other refusal, and any error of another class, still reaches the caller.
      if (!(error instanceof SkillsApiError) || error.code !== ALREADY_INSTALLED) throw error
    }
  },
  uninstallSkill: async ({ slug }: OneSkill): Promise<void> => requireUser().api.uninstallSkill(slug),

  setSkillAutoExecute: async ({
    slug,
    autoExecute,
  }: OneSkill & Readonly<{ autoExecute: boolean }>): Promise<TriggerSummaryStatus> =>
    requireUser().api.setSkillAutoExecute(slug, autoExecute),
  // The returned status tells whether the summary can be read now or is still 'generating', in
  // which case the list has to be read again later.
  setSkillTrigger: async ({
    slug,
    triggerSummary,
  }: OneSkill & Readonly<{ triggerSummary: string }>): Promise<TriggerSummaryStatus> =>
    requireUser().api.setSkillTrigger(slug, triggerSummary),

  // Undefined delivery fields are passed on as they are. The result is null when the answer holds
  // no schedule record.
  async setSkillSchedule(change: ScheduleChange): Promise<EmailSkillSchedule | null> {
    const { slug, scheduleConfig, timeZoneCity, emailDelivery, emailDeliveryAccounts } = change
    const { schedule } = await requireUser().api.setSkillSchedule(
      slug,
      scheduleConfig,
      timeZoneCity,
      emailDelivery,
      emailDeliveryAccounts,
    )
    return _normalizeSkillSchedule(schedule)
  },
  deleteSkillSchedule: async ({ slug }: OneSkill): Promise<void> =>
    requireUser().api.deleteSkillSchedule(slug),
})

/**
 * Each choice compares with a single literal, so a missing or unknown value gets the other one.
 * Without its fields a skill is enabled, does not run by itself and has the trigger kind 'auto'.
 */
const readSkill = (entry: unknown): readonly EmailSkill[] => {
  const skill = recordOf(entry)
  const slug = filledText(skill.slug)
  // Every change addresses a skill by its slug, so an entry without one could be shown but never
  // changed.
  if (!slug) return []
  return [
    {
      ...readTexts(skill, slug),
      triggerSummaryStatus: skill.trigger_summary_status === 'generating' ? 'generating' : 'ready',
      triggerSummarySource: skill.trigger_summary_source === 'user' ? 'user' : 'auto',
      enabled: skill.enabled !== false,
      autoExecute: skill.auto_execute === true,
      triggerKind: skill.trigger_kind === 'on_demand' ? 'on_demand' : 'auto',
      schedule: _normalizeSkillSchedule(skill.schedule) ?? undefined,
      revision: filledText(skill.revision),
    },
  ]
}

/**
 * The owner is required beside the slug because installLibrarySkill needs both.
 */
const readLibraryCard = (entry: unknown): readonly LibrarySkillCard[] => {
  const card = recordOf(entry)
  const [slug, publisherDorovId] = [filledText(card.slug), filledText(card.owner_dorov_id)]
  if (!slug || !publisherDorovId) return []
  return [
    {
      ...readTexts(card, slug),
      publisherDorovId,
      publisherDisplayName: textOf(card.publisher_display_name),
      icon: textOf(card.icon),
      installed: card.installed === true,
    },
  ]
}

/**
 * Shared by both readers, so that a skill and its card fall back alike: slug 'a' with the display
 * name ['x'] is shown as 'a'. The maps turn from null to undefined because these fields are
 * optional here.
 */
const readTexts = (skill: WireRecord, slug: string) => ({
  slug,
  displayName: filledText(skill.display_name) ?? slug,
  displayNameI18n: _i18nMap(skill.display_name_i18n) ?? undefined,
  description: textOf(skill.description),
  descriptionI18n: _i18nMap(skill.description_i18n) ?? undefined,
  triggerSummary: textOf(skill.trigger_summary),
})
