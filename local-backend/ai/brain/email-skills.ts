// The skills for mail: the user's own rules and those installed from the catalogue. Both are stored as rules.

import { conditionOf, type SmartRule, smartRules } from '../../agent/rules/smart-rules.ts'
import { SKILL_CATALOGUE } from '../../sample/skills.ts'
import type { UserStore } from '../../store/user-store.ts'
import { describeSchedule, skillSchedules } from './skill-schedules.ts'

/** How long the assistant appears to work on the condition of a skill. Tests change the duration. */
export const conditionWork = () => ({ durationMs: 2000, endsAtMs: new Map<string, number>() })

/** Starts the work on a skill's condition. One that the user has written is ready at once. */
export const workOutCondition = (store: UserStore, { slug, ownCondition }: SmartRule): void => {
  const { durationMs, endsAtMs } = store.of(conditionWork)
  if (ownCondition === undefined) endsAtMs.set(slug, Date.now() + durationMs)
  else endsAtMs.delete(slug)
}

export const conditionStatus = (store: UserStore, slug: string): 'generating' | 'ready' =>
  (store.of(conditionWork).endsAtMs.get(slug) ?? 0) > Date.now() ? 'generating' : 'ready'

export const listEmailSkills = (store: UserStore) =>
  store
    .of(smartRules)
    .all()
    .map(rule => describeSkill(store, rule))

export const describeSkill = (store: UserStore, rule: SmartRule) => {
  const published = rule.publisherId && SKILL_CATALOGUE.find(({ slug }) => slug === rule.slug)
  const schedule = store.of(skillSchedules).get(rule.slug)
  return {
    slug: rule.slug,
    display_name: rule.title,
    ...(published
      ? {
          display_name_i18n: published.names,
          description: published.descriptions['en-US'],
          description_i18n: published.descriptions,
        }
      : { description: listActions(rule) }),
    trigger_summary: conditionOf(rule),
    trigger_summary_status: conditionStatus(store, rule.slug),
    trigger_summary_source: rule.ownCondition === undefined ? 'auto' : 'user',
    enabled: true,
    auto_execute: rule.runMode === 'auto_execute',
    trigger_kind: 'auto',
    schedule: schedule ? describeSchedule(schedule) : null,
    revision: String(rule.revision),
  }
}

/**
 * Reads a rule's actions from the list at the end of its text. A text that the user has written freely has
 * none.
 */
const listActions = ({ actionBodyMd }: SmartRule): string =>
  actionBodyMd
    .slice(actionBodyMd.lastIndexOf('```') + 1)
    .split('\n')
    .flatMap(line => (line.startsWith('- ') ? [line.slice(2)] : []))
    .join('; ')

export const listCatalogue = (store: UserStore) =>
  SKILL_CATALOGUE.map(({ home, ...skill }) => ({
    slug: skill.slug,
    owner_dorov_id: skill.publisherId,
    publisher_display_name: skill.publisherName,
    display_name: skill.names['en-US'],
    display_name_i18n: skill.names,
    description: skill.descriptions['en-US'],
    description_i18n: skill.descriptions,
    trigger_summary: skill.triggerCondition,
    icon: skill.icon,
    installed: store.of(smartRules).get(skill.slug) !== undefined,
    ...(home && {
      home: {
        icon: skill.icon,
        order: home.order,
        subtitle: home.subtitles['en-US'],
        subtitle_i18n: home.subtitles,
        starter_prompt: home.starterPrompt,
      },
    }),
  }))

export const deleteSkill = (store: UserStore, slug: string): boolean =>
  store.transaction(() => {
    store.of(skillSchedules).delete(slug)
    return store.of(smartRules).delete(slug)
  })
