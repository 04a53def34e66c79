// The skills for mail: lists, installs, schedules and removes them.

import { z } from 'zod'
import { ruleRuns } from '../../agent/rules/rule-runs.ts'
import { ruleRefusal, type SmartRule, smartRules } from '../../agent/rules/smart-rules.ts'
import { assistantRoute } from '../../ai/assistant-route.ts'
import {
  conditionStatus,
  deleteSkill,
  describeSkill,
  listCatalogue,
  listEmailSkills,
  workOutCondition,
} from '../../ai/brain/email-skills.ts'
import { ownSkills } from '../../ai/brain/own-skills.ts'
import {
  describeSchedule,
  readSchedule,
  ScheduleRequest,
  skillSchedules,
} from '../../ai/brain/skill-schedules.ts'
import { type Answer, json } from '../../answers.ts'
import type { Endpoint, RouteRequest } from '../../router.ts'
import { SKILL_CATALOGUE } from '../../sample/skills.ts'
import type { UserStore } from '../../store/user-store.ts'

const SKILLS = '/api/inbox-brain/email-skill'

const AutoExecute = z.object({ auto_execute: z.boolean() })
const Trigger = z.object({ trigger_summary: z.string() })

/**
 * Loads the skill by its slug for the routes below and answers 404 if there is none, so that
 * handlers always get an existing one. They write changes back as a copy with the new fields,
 * since the store is keyed by slug.
 */
const skillRoute = (
  endpoint: Endpoint,
  handle: (request: RouteRequest, store: UserStore, skill: SmartRule) => Answer,
) =>
  assistantRoute(endpoint, (request, store) => {
    store.of(ruleRuns)
    const skill = store.of(smartRules).get(String(request.parameters.slug))
    return skill
      ? handle(request, store, skill)
      : ruleRefusal(404, 'skill_not_found', 'This skill no longer exists')
  })

/**
 * Reads the status afresh from the store, so callers must make their changes first.
 */
const answerStatus = (store: UserStore, slug: string): Answer =>
  json({ trigger_summary_status: conditionStatus(store, slug) })

export default [
  assistantRoute(`GET ${SKILLS}`, (_, store) => json({ skills: listEmailSkills(store) })),
  assistantRoute(`GET ${SKILLS}/library`, (_, store) => json({ skills: listCatalogue(store) })),

  assistantRoute(`POST ${SKILLS}/library/{publisherId}/{slug}/install`, (request, store) => {
    const { publisherId, slug } = request.parameters
    // Slug and publisher must both match, so the same slug from another publisher isn't installed
    // by mistake.
    const published = SKILL_CATALOGUE.find(one => one.slug === slug && one.publisherId === publisherId)
    if (!published) return ruleRefusal(404, 'skill_not_found', 'The catalogue has no such skill')
    // Looks among the user's own skills as well. Both kinds share one collection of schedules by
    // slug, so two skills with one slug would get into each other's way.
    if (store.of(smartRules).get(published.slug) ?? store.of(ownSkills).get(published.slug))
      return ruleRefusal(409, 'already_installed', 'This skill is already there')
    // Copies the texts out of the catalogue, so the installed skill stands by itself. It starts as
    // on_demand and doesn't run on new mail until auto-execute is switched on. The publisher's id
    // marks it as installed, which uninstall checks.
    const skill: SmartRule = {
      slug: published.slug,
      publisherId: published.publisherId,
      title: published.names['en-US'],
      triggerCondition: published.triggerCondition,
      actionBodyMd: published.descriptions['en-US'],
      runMode: 'on_demand',
      revision: 1,
      createdAt: Date.now(),
    }
    store.of(smartRules).set(skill.slug, skill)
    return json({ slug: skill.slug, skill: describeSkill(store, skill) })
  }),

  skillRoute('POST /api/v1/skills/me/{slug}/uninstall', (_, store, { slug, publisherId }) => {
    // Only skills with a publisher can be uninstalled. One that the user wrote exists nowhere
    // else, so it has to be removed through DELETE.
    if (!publisherId) return ruleRefusal(409, 'use_delete_instead', 'The user has written this skill')
    deleteSkill(store, slug)
    return json({ ok: true })
  }),
  skillRoute(`GET ${SKILLS}/{slug}`, (_, store, skill) =>
    json({ skill: { ...describeSkill(store, skill), body_md: skill.actionBodyMd } }),
  ),
  skillRoute(`DELETE ${SKILLS}/{slug}`, (_, store, { slug }) => {
    deleteSkill(store, slug)
    return { status: 204 }
  }),

  // A skill runs either on a schedule or when mail arrives.
  skillRoute(`POST ${SKILLS}/{slug}/auto-execute`, (request, store, skill) => {
    const { auto_execute: isAuto } = request.readBody(AutoExecute)
    // Changes the mode and drops the schedule in one step, so that a skill is never left with
    // both. Switching off returns to on_demand and doesn't touch schedules.
    store.transaction(() => {
      store.of(smartRules).set(skill.slug, { ...skill, runMode: isAuto ? 'auto_execute' : 'on_demand' })
      if (isAuto) store.of(skillSchedules).delete(skill.slug)
    })
    // The condition is needed only when the skill is to react to mail. It is worked out before the
    // answer, which reports its status.
    if (isAuto) workOutCondition(store, skill)
    return answerStatus(store, skill.slug)
  }),
  skillRoute(`POST ${SKILLS}/{slug}/trigger`, (request, store, { ownCondition: _, ...before }) => {
    const condition = request.readBody(Trigger).trigger_summary.trim()
    // A text of spaces is trimmed to nothing, the spread then adds no field, and the skill falls
    // back to having no condition of its own. The revision rises either way, for example from 3 to
    // 4.
    const skill = { ...before, revision: before.revision + 1, ...(condition && { ownCondition: condition }) }
    // Saved before the condition is worked out and the status read, as both concern the new
    // revision.
    store.of(smartRules).set(skill.slug, skill)
    workOutCondition(store, skill)
    return answerStatus(store, skill.slug)
  }),

  skillRoute(`POST ${SKILLS}/{slug}/schedule`, (request, store, skill) => {
    const schedule = readSchedule(store, skill.slug, request.readBody(ScheduleRequest))
    // Returns before the transaction, so an unusable time changes neither the schedule nor the
    // mode.
    if (!schedule)
      return ruleRefusal(422, 'invalid_schedule_config', 'This is no time that comes every day or week')
    store.transaction(() => {
      store.of(skillSchedules).set(skill.slug, schedule)
      // Ends the runs on new mail, the counterpart of what auto-execute does to the schedule.
      store.of(smartRules).set(skill.slug, { ...skill, runMode: 'on_demand' })
    })
    return json({ schedule: describeSchedule(schedule) })
  }),
  assistantRoute(`DELETE ${SKILLS}/{slug}/schedule`, (request, store) => {
    // Needs no skill, so a schedule whose skill has gone can be removed too. The answer is 204
    // whether or not there was one.
    store.of(skillSchedules).delete(String(request.parameters.slug))
    return { status: 204 }
  }),
]
