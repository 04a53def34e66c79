// Manages the skills on the agent's home page: presets of the published library, and skills that the user has written.

import type { HomeContext } from '#main/agent/home/home-context.ts'
import { isRemovedBefore } from '#main/agent/http-status.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { SkillsApiError } from '#shared/agent/skill-errors.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, recordOf, type WireRecord, wireList } from '#shared/read-fields.ts'
import type {
  NativeAgentSkill,
  SkillEdit,
  SkillInstallResult,
  SkillSchedule,
  SkillScheduleChange,
} from '#shared/types/agent-home.ts'
import { _customCardToSkill, _normalizeSkillSchedule, readPresets } from './skill-records.ts'

type OneSkill = Readonly<{ slug: string }>

const SKILLS_SURFACE_HEADER = 'x-skills-surface'
const SKILLS_SURFACE_VALUE = 'vedovud_desktop'
/**
 * Goes with every request of these operations: reads pass it as an option, writes through the
 * client.
 */
const headers = { [SKILLS_SURFACE_HEADER]: SKILLS_SURFACE_VALUE }

const OWN_SKILLS = '/api/v1/skills/me'
const MAIL_SKILLS = '/api/inbox-brain/email-skill'
/**
 * Serves as the name of an upload without one and as the key of the edited file.
 */
const MARKDOWN_NAME = 'SKILL.md'

const log = taggedLog('[AgentHome]')

export const skillOperations = ({ requests }: HomeContext) => {
  // All writes pass through here, so they share one way to recognise a refusal. The body is sent
  // with POST only.
  const _skillsMutate = async (
    method: 'POST' | 'DELETE',
    path: string,
    body: WireRecord | FormData = {},
  ): Promise<WireRecord> => {
    // The client holds the outcome of its request, so each write gets its own and reads ok, status
    // and data from it afterwards.
    const client = requests.clientWith({ headers })
    const address = requests.addressOf(path)
    await (method === 'POST' ? client.post(address, body) : client.delete(address))
    // Has to come before the check of ok. A deletion that is resent after a lost answer finds
    // nothing more to delete, and would otherwise be reported as failed.
    if (isRemovedBefore(client)) return {}
    const { ok, status, data } = client
    if (!ok) throw SkillsApiError.fromResponse(status, data, `${method} ${path} failed (http ${status})`)
    // Some answers are empty. A gateway's page is not an answer, and nothing has changed.
    if (data && !isRecord(data)) throw new Error(`${method} ${path} answered no JSON object`)
    // An empty answer becomes an empty record, so callers can read fields without a check and get
    // their defaults.
    return recordOf(data)
  }

  /** Empty when the text cannot be read. */
  const getSkillBody = async (slug: string, ownerDorovId?: string | null): Promise<string> => {
    if (!slug) return ''
    const name = encodeURIComponent(slug)
    try {
      // The two servers answer in different shapes: with an owner the text is in body, at the top
      // or inside skill; without one it is in skill.body_md.
      if (ownerDorovId) {
        const path = `/api/v1/skills/${encodeURIComponent(ownerDorovId)}/${name}`
        const { body, skill } = await requests.get(path, undefined, { headers })
        return filledText(body) ?? filledText(recordOf(skill).body) ?? ''
      }
      const { skill } = await requests.get(`${MAIL_SKILLS}/${name}`, undefined, { headers })
      return filledText(recordOf(skill).body_md) ?? ''
    } catch (error) {
      log.warn('skill body failed', { slug, err: error })
      // editSkill relies on this: it has already ruled out blank texts, so an empty one matches
      // neither the new body nor the original, and nothing is overwritten.
      return ''
    }
  }

  return {
    getSkillBody,

    /** Returns the user's own skills. */
    async getSkills(): Promise<readonly NativeAgentSkill[]> {
      try {
        const path = `${OWN_SKILLS}/list`
        const { skills } = await requests.getRecord(path, { source: 'made_by_me' }, { headers })
        // A card without a slug yields null and is dropped, while the others stay.
        return wireList(skills).flatMap(card => _customCardToSkill(card) ?? [])
      } catch (error) {
        log.warn('skills list failed', { err: error })
        // Logged and thrown again, so that the caller can tell a failed request from a user
        // without skills.
        throw error
      }
    },

    /** Empty when the library cannot be read: the home page is shown without it. */
    async getLibrarySkills(): Promise<readonly NativeAgentSkill[]> {
      try {
        // The library comes from the mail server, and readPresets keeps only cards with a slug, a
        // name and a prompt.
        return readPresets((await requests.get(`${MAIL_SKILLS}/library`, undefined, { headers })).skills)
      } catch (error) {
        log.warn('library skills failed', { err: error })
        return []
      }
    },

    /** Refuses to replace a text that the user has not seen. */
    async editSkill({ slug, ownerDorovId, body, originalBody }: SkillEdit): Promise<void> {
      // Checked before any request. A blank original would also match the empty text of a failed
      // read.
      if (!slug || !body.trim() || !originalBody.trim())
        throw new Error('Missing existing automation or updated definition')
      // Reads the stored text just before writing, because the comparison decides whether the edit
      // may be sent at all.
      const present = await getSkillBody(slug, ownerDorovId)
      // An earlier save has worked, and only its answer was lost.
      if (present === body) return
      // The texts are compared exactly, spaces included. A failed read ends here too.
      if (present !== originalBody)
        throw new Error('The automation changed or could not be read. Reopen it before saving.')
      // The text travels as Base64 of its UTF-8 bytes, which keeps umlauts and emoji intact.
      await _skillsMutate('POST', ownSkillPath(slug, '/edit'), {
        changes: { [MARKDOWN_NAME]: Buffer.from(body).toString('base64') },
        deletes: [],
        message: 'Update automation from Vedovud conversation',
      })
    },

    async setSkillAutoExecute({
      slug,
      autoExecute,
    }: OneSkill & Readonly<{ autoExecute: boolean }>): Promise<void> {
      // The answer is not passed on, so a caller has to read the list again to see the new state.
      await _skillsMutate('POST', ownSkillPath(slug, '/auto-execute'), { auto_execute: autoExecute })
    },
    async deleteSkillSchedule({ slug }: OneSkill): Promise<void> {
      await _skillsMutate('DELETE', ownSkillPath(slug, '/schedule'))
    },
    // Deleting a skill that was already gone before this call throws skill_not_found.
    async deleteSkill({ slug }: OneSkill): Promise<void> {
      await _skillsMutate('DELETE', ownSkillPath(slug))
    },

    /**
     * From then on the skill starts at fixed times and no longer for new mail: the server allows only one of the two.
     */
    async setCustomSkillSchedule(change: SkillScheduleChange): Promise<SkillSchedule | null> {
      const { slug, scheduleConfig, timeZoneCity, emailDelivery, emailDeliveryAccounts } = change
      // With emailDelivery undefined the spread adds nothing, and the server keeps its delivery
      // settings. Otherwise both fields are sent, with the first account as the target or null if
      // there is none.
      const answer = await _skillsMutate('POST', ownSkillPath(slug, '/schedule'), {
        schedule_config: scheduleConfig,
        time_zone_city: timeZoneCity,
        ...(emailDelivery !== undefined && {
          email_delivery: emailDelivery,
          email_delivery_target: emailDeliveryAccounts?.[0] ?? null,
        }),
      })
      // Null when the answer holds no schedule record, which the log then reports as inactive.
      const schedule = _normalizeSkillSchedule(answer.schedule)
      log.info('custom skill schedule set', { slug, tz: timeZoneCity, active: isActive(schedule) })
      return schedule
    },

    /** Finds a skill by its slug, including skills for mail. */
    async resumeCustomSkillSchedule({ slug }: OneSkill): Promise<SkillSchedule | null> {
      // Sends an empty body: the slug in the path is all the server needs.
      const answer = await _skillsMutate('POST', ownSkillPath(slug, '/schedule/resume'))
      const schedule = _normalizeSkillSchedule(answer.schedule)
      log.info('skill schedule resumed', { slug, active: isActive(schedule) })
      return schedule
    },

    /** Null when the server has not installed the skill at once. */
    async uploadSkillMarkdown({
      fileName,
      content,
    }: Readonly<{ fileName: string; content: string }>): Promise<NativeAgentSkill | null> {
      // A name of spaces counts as missing, so '  ' is sent as SKILL.md.
      const name = fileName.trim() || MARKDOWN_NAME
      const form = new FormData()
      form.set('file', new File([content], name, { type: 'text/markdown' }))
      // Without installed_skill in the answer there is no slug to read, which gives null instead
      // of an error.
      const skill = _customCardToSkill(
        (await _skillsMutate('POST', `${OWN_SKILLS}/probe-upload`, form)).installed_skill,
      )
      log.info('skill upload done', { file: name, installed: skill !== null })
      return skill
    },

    /** Installs a skill from a bundle that the agent has created. */
    async installSkillFromProject({
      projectId,
      path,
    }: Readonly<{ projectId: string; path: string }>): Promise<SkillInstallResult> {
      const answer = await _skillsMutate('POST', `${OWN_SKILLS}/install-from-project`, {
        project_id: projectId,
        path,
      })
      // Fills what the answer leaves out: an empty slug, the outcome 'created', and enabled unless
      // the server says false. A caller must therefore expect an empty slug after a success.
      const result = {
        slug: filledText(answer.slug) ?? '',
        outcome: filledText(answer.outcome) ?? 'created',
        enabled: answer.enabled !== false,
        warning: filledText(answer.warning) ?? null,
      }
      const { slug, outcome, enabled } = result
      log.info('skill card install', { projectId, slug, outcome, enabled })
      return result
    },
  }
}

/**
 * Encoding keeps a slug within one segment of the path: 'a/b' becomes a%2Fb. The part below has to
 * bring its own slash.
 */
const ownSkillPath = (slug: string, below = ''): string => `${OWN_SKILLS}/${encodeURIComponent(slug)}${below}`

/**
 * Used for the log only, where a missing schedule counts as inactive.
 */
const isActive = (schedule: SkillSchedule | null): boolean => schedule?.isActive ?? false
