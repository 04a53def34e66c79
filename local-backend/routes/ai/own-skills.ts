// The skills that the user has written for the agent: lists, uploads, schedules and removes them.

import { unzipSync } from 'fflate'
import { z } from 'zod'
import { projectFiles } from '../../agent/project-files.ts'
import { ruleRefusal } from '../../agent/rules/smart-rules.ts'
import { assistantRoute } from '../../ai/assistant-route.ts'
import {
  deleteOwnSkill,
  describeOwnSkill,
  installSkill,
  type OwnSkill,
  ownSkills,
  slugIn,
} from '../../ai/brain/own-skills.ts'
import {
  describeSchedule,
  readSchedule,
  ScheduleRequest,
  skillSchedules,
} from '../../ai/brain/skill-schedules.ts'
import { type Answer, json } from '../../answers.ts'
import { readFileBytes } from '../../mail/files.ts'
import type { Endpoint, RouteRequest } from '../../router.ts'
import { SKILL_CATALOGUE } from '../../sample/skills.ts'
import type { UserStore } from '../../store/user-store.ts'

const SKILLS = '/api/v1/skills'
const MINE = `${SKILLS}/me`
const FILE = 'SKILL.md'

/**
 * The new text arrives as base64 under the key SKILL.md. The schema rejects anything else there,
 * so the edit route can decode without a check of its own.
 */
const Edit = z.object({ changes: z.object({ [FILE]: z.base64() }), message: z.string() })
const Source = z.object({ project_id: z.string(), path: z.string() })

/**
 * The keys are also the codes that installSkill returns as strings. A new code there needs an
 * entry here, or the calls of refuse no longer compile.
 */
const REFUSALS = {
  bad_frontmatter: [422, 'The text does not begin with a name and a description'],
  skill_exists: [409, 'There is a skill of this name already'],
  limit_exceeded: [409, 'You have as many skills as there can be'],
} as const

/**
 * Turns a code into its answer: skill_exists gives status 409 with the detail "SKILL_EXISTS: There
 * is a skill of this name already".
 */
const refuse = (code: keyof typeof REFUSALS): Answer => {
  const [status, message] = REFUSALS[code]
  // These routes put the error code into the message.
  return json({ detail: `${code.toUpperCase()}: ${message}` }, status)
}

const missing = (): Answer => ruleRefusal(404, 'skill_not_found', 'This skill no longer exists')

/**
 * Wraps assistantRoute for the routes that need an existing skill of the user. An unknown slug is
 * answered with 404 before the handler runs, so handlers can rely on the skill. They store changes
 * as a spread copy of it, which keeps the fields they don't touch.
 */
const skillRoute = (
  endpoint: Endpoint,
  handle: (request: RouteRequest, store: UserStore, skill: OwnSkill) => Answer,
) =>
  assistantRoute(endpoint, (request, store) => {
    const skill = store.of(ownSkills).get(String(request.parameters.slug))
    return skill ? handle(request, store, skill) : missing()
  })

/** Reads the text of an uploaded skill, which is an archive or the text itself. */
const readBundle = (bytes: Uint8Array): string => {
  // Zip archives begin with the letters PK. An upload that begins with "---" is therefore taken as
  // the text itself, and so is an empty one, which gives an empty text.
  if (!Buffer.from(bytes.subarray(0, 2)).equals(Buffer.from('PK'))) return Buffer.from(bytes).toString()
  try {
    // Compares just the last part of the path, so a skill packed in a folder, such as
    // notes/SKILL.md, is found too. The filter also keeps the other entries from being unpacked.
    const files = unzipSync(bytes, { filter: ({ name }) => name.split('/').at(-1) === FILE })
    // With several matches the first one counts. With none, the empty array becomes an empty text,
    // the same result as for a broken archive.
    return Buffer.from(Object.values(files)[0] ?? []).toString()
  } catch {
    // A broken archive counts as one without a skill.
    return ''
  }
}

export default [
  assistantRoute(`GET ${MINE}/list`, (_, store) =>
    json({
      skills: store
        .of(ownSkills)
        .all()
        .map(skill => describeOwnSkill(store, skill)),
    }),
  ),

  assistantRoute(`GET ${SKILLS}/{ownerId}/{slug}`, (request, store) => {
    const { ownerId, slug = '' } = request.parameters
    // The user's own skills are looked up only under the user's own id. With any other owner, or
    // an own slug that is unknown, the search goes on in the catalogue, where slug and publisher
    // must both match.
    const own = ownerId === store.user.id ? store.of(ownSkills).get(slug) : undefined
    if (own) return json({ body: own.markdown })
    const published = SKILL_CATALOGUE.find(skill => skill.slug === slug && skill.publisherId === ownerId)
    if (!published) return missing()
    const description = published.descriptions['en-US']
    // The catalogue holds no skill text, so one is put together from the slug and the English
    // description, with the name and description in front. Here the body stands inside "skill",
    // while a skill of the user has it at the top level.
    return json({
      skill: { body: `---\nname: ${slug}\ndescription: ${description}\n---\n${description}.\n` },
    })
  }),

  skillRoute(`POST ${MINE}/{slug}/edit`, (request, store, skill) => {
    const { changes } = request.readBody(Edit)
    const markdown = Buffer.from(changes[FILE], 'base64').toString()
    // The slug is the key in the store. A text whose name leads to another slug is refused, since
    // it would otherwise be kept under a key that no longer fits it.
    if (slugIn(markdown) !== skill.slug) return refuse('bad_frontmatter')
    store.of(ownSkills).set(skill.slug, { ...skill, markdown })
    return json({ ok: true })
  }),

  // A skill runs either on a schedule or by itself.
  skillRoute(`POST ${MINE}/{slug}/auto-execute`, (request, store, skill) => {
    const { auto_execute: isAutomatic } = request.readBody(z.object({ auto_execute: z.boolean() }))
    // Both writes belong together: if only the first took effect, the skill would be automatic and
    // still have a schedule. Switching automatic runs off leaves the schedules alone.
    store.transaction(() => {
      store.of(ownSkills).set(skill.slug, { ...skill, isAutomatic })
      if (isAutomatic) store.of(skillSchedules).delete(skill.slug)
    })
    return json({ ok: true })
  }),
  skillRoute(`POST ${MINE}/{slug}/schedule`, (request, store, skill) => {
    // Gives nothing for a time that can't be used. The check comes before the transaction, so a
    // refused request leaves the earlier schedule and the automatic mode as they were.
    const schedule = readSchedule(store, skill.slug, request.readBody(ScheduleRequest))
    if (!schedule)
      return ruleRefusal(422, 'invalid_schedule_config', 'This is no time that comes every day or week')
    // The counterpart of auto-execute: setting a schedule ends the automatic runs in the same
    // step.
    store.transaction(() => {
      store.of(skillSchedules).set(skill.slug, schedule)
      store.of(ownSkills).set(skill.slug, { ...skill, isAutomatic: false })
    })
    return json({ schedule: describeSchedule(schedule) })
  }),
  skillRoute(`DELETE ${MINE}/{slug}/schedule`, (_, store, { slug }) => {
    store.of(skillSchedules).delete(slug)
    return { status: 204 }
  }),
  skillRoute(`DELETE ${MINE}/{slug}`, (_, store, { slug }) => {
    deleteOwnSkill(store, slug)
    return { status: 204 }
  }),

  /** Resumes the schedule of any skill, including those for mail. */
  assistantRoute(`POST ${MINE}/{slug}/schedule/resume`, (request, store) => {
    // Looks in the schedules directly, because skillRoute would answer 404 for a skill that isn't
    // among the user's own. The 404 here means that the slug has no schedule.
    const schedules = store.of(skillSchedules)
    const paused = schedules.get(String(request.parameters.slug))
    if (!paused) return missing()
    const schedule = { ...paused, pausedReason: null }
    schedules.set(schedule.slug, schedule)
    return json({ schedule: describeSchedule(schedule) })
  }),

  assistantRoute(`POST ${MINE}/probe-upload`, async (request, store) => {
    // The content type carries the boundary between the parts of the form. Response needs it to
    // split the body.
    const headers = { 'content-type': request.headers['content-type'] ?? '' }
    // Lets the platform's Response parse the form. A body that is no form makes formData reject;
    // this becomes undefined and ends in the same 400 as a form without a file.
    const form = await new Response(new Uint8Array(request.body), { headers })
      .formData()
      .catch(() => undefined)
    const file = form?.get('file')
    // A plain text field named "file" comes as a string and is refused here as well.
    if (!(file instanceof File)) return ruleRefusal(400, 'missing_file', 'The form has no file')
    // The upload is read as plain text, without readBundle, and must not replace a skill.
    // Installing from a project below accepts archives and may replace one.
    const outcome = installSkill(store, await file.text(), { replaces: false })
    return typeof outcome === 'string'
      ? refuse(outcome)
      : json({ installed_skill: describeOwnSkill(store, outcome.skill) })
  }),

  assistantRoute(`POST ${MINE}/install-from-project`, async (request, store) => {
    const { project_id: projectId, path } = request.readBody(Source)
    const file = store.of(projectFiles).find(projectId, path)
    // Reads only if the project has a file at this path. A missing file and missing content both
    // lead to the 404 below, while an empty file goes on as an empty text.
    const bytes = file && (await readFileBytes(store, file.content))
    if (!bytes) return ruleRefusal(404, 'file_not_found', 'The conversation has no such file')
    const outcome = installSkill(store, readBundle(bytes), { replaces: true })
    // A string is a refusal code; otherwise the outcome holds the stored skill and whether it is
    // new.
    if (typeof outcome === 'string') return refuse(outcome)
    return json({ slug: outcome.skill.slug, outcome: outcome.isNew ? 'created' : 'updated', enabled: true })
  }),
]
