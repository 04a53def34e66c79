// Sends the requests for the assistant's memory: what it has learned about the user, categories, skills and rules. Each
// operation says what is sent and which error a refusal becomes. Nothing is stored between two calls.

import { checkHttpStatus, isRemovedBefore } from '#main/agent/http-status.ts'
import { VURaziClient } from '#main/foundation/http/client.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { SkillsApiError, SkillsErrorCode } from '#shared/agent/skill-errors.ts'
import { isRecord } from '#shared/outside-values.ts'
import { recordOf, type WireRecord, wireBoolean } from '#shared/read-fields.ts'
import type { PersonaItemKey, WritingRuleChange } from '#shared/types/email-brain.ts'
import type { RuleActivityParams } from '#shared/types/email-rules.ts'
import {
  _httpStatusError,
  type BrainAnswer,
  createModelRefusal,
  type Refusal,
  skillsError,
} from './api-errors.ts'

export type EmailBrainApi = ReturnType<typeof createEmailBrainApi>

/** For callers that check the status themselves. */
export type RawAnswer = Readonly<{ status: number; data: WireRecord | null }>

/** A draft by the assistant, and what the user has sent of it. */
export type AiDraftEditEvidence = Readonly<{
  /** ISO 8601 in UTC. */
  occurredAt: string
  aiOriginalHtml: string
  finalHtml: string
  mode: string
  subject: string
  toCount: number
  ccCount: number
  bccCount: number
  firstRecipientName: string
}>

type RulePreview = Readonly<{ condition: unknown; actions: unknown; days: number; limit: number }>

type Method = 'get' | 'post' | 'put' | 'patch' | 'delete'
/** The content is the query of a GET and the body of any other request. Undefined values are not sent. */
type Request = [method: Method, path: string, content?: WireRecord, timeoutMs?: number]

const COLD_START = '/api/inbox-brain/cold-start'
const PERSONA = '/api/inbox-brain/persona'
const WRITING_RULES = `${PERSONA}/structured/how-you-write`
const CATEGORIES = `${PERSONA}/structured/classification-categories`
const LEARNING_TOAST = '/api/inbox-brain/preferences/silence-learning-toast'
const SKILLS = '/api/inbox-brain/email-skill'

/** Before it answers, the server may ask a model for a new summary of the skill's trigger. */
const SKILL_MODE_WRITE_TIMEOUT_MS = 60_000
const RULE_PREVIEW_TIMEOUT_MS = 20_000

const NOT_DEPLOYED_STATUSES: readonly number[] = [404, 405, 501]

const log = getLogger('main')

export const createEmailBrainApi = ({ auth, environment }: BackendAccess) => {
  const send = async (...[method, path, content, timeout]: Request): Promise<BrainAnswer> => {
    const client = new VURaziClient({ withAuth: true, timeout }, auth)
    await client[method](environment.getURL(path), content)
    if (method === 'delete' && isRemovedBefore(client)) return { ok: true, status: 204, data: null }
    // Otherwise a gateway's page would count as a successful change.
    if (client.ok) checkHttpStatus(client, method.toUpperCase(), path)
    return { ok: client.ok, status: client.status, data: client.data }
  }
  /** Returns an empty record for a success without one. */
  const ask = async (refusal: Refusal, ...request: Request): Promise<WireRecord> => {
    const answer = await send(...request)
    if (!answer.ok) throw refusal(answer)
    return recordOf(answer.data)
  }
  const tell = async (...given: Parameters<typeof ask>): Promise<void> => {
    await ask(...given)
  }
  const askRaw = async (...request: Request): Promise<RawAnswer> => {
    const { status, data } = await send(...request)
    return { status, data: isRecord(data) ? data : null }
  }

  const postColdStart = () => ask(_httpStatusError('cold-start POST'), 'post', COLD_START, {})
  const deleteSkill = (slug: string) => tell(skillsError('delete'), 'delete', skillPath(slug))
  /** Returns "generating" while the server writes a new summary. The stored one is out of date until then. */
  const setTrigger = async (
    slug: string,
    action: 'auto-execute' | 'trigger',
    body: WireRecord,
  ): Promise<'generating' | 'ready'> => {
    const path = skillPath(slug, `/${action}`)
    const answer = await ask(skillsError(action), 'post', path, body, SKILL_MODE_WRITE_TIMEOUT_MS)
    return answer.trigger_summary_status === 'generating' ? 'generating' : 'ready'
  }

  return {
    getPersona: () => ask(_httpStatusError('persona GET'), 'get', PERSONA),
    postColdStart,
    rebuildPersona: async (): Promise<WireRecord> => {
      const answer = await send('post', `${COLD_START}/rebuild`, {})
      if (answer.ok) return recordOf(answer.data)
      if (!NOT_DEPLOYED_STATUSES.includes(answer.status))
        throw _httpStatusError('cold-start/rebuild POST')(answer)
      log.info(
        `[EmailBrain] rebuildPersona: /cold-start/rebuild not deployed (HTTP ${answer.status}) — falling back to /cold-start`,
      )
      return postColdStart()
    },
    fixItem: ({ sectionId, itemId, prompt }: PersonaItemKey & Readonly<{ prompt: string }>) =>
      ask(
        createModelRefusal('row/fix', _httpStatusError('row/fix POST')),
        'post',
        `${PERSONA}/structured/row/fix`,
        {
          section_id: sectionId,
          item_id: itemId,
          prompt,
        },
      ),
    forgetItem: ({ sectionId, itemId }: PersonaItemKey) =>
      tell(_httpStatusError('row/forget POST'), 'post', `${PERSONA}/structured/row/forget`, {
        section_id: sectionId,
        item_id: itemId,
      }),

    addWritingRule: ({ text }: Readonly<{ text: string }>) =>
      ask(_httpStatusError('how-you-write POST'), 'post', WRITING_RULES, { text }),
    setWritingRule: ({ itemId, text, enabled }: WritingRuleChange) =>
      ask(_httpStatusError('how-you-write PATCH'), 'patch', WRITING_RULES, {
        item_id: itemId,
        text,
        enabled,
      }),
    recordAiDraftEdit: (evidence: AiDraftEditEvidence) =>
      ask(_httpStatusError('ai-draft-edit-learn POST'), 'post', `${PERSONA}/ai-draft-edit-learn`, {
        occurred_at: evidence.occurredAt,
        ai_original_html: evidence.aiOriginalHtml,
        final_html: evidence.finalHtml,
        mode: evidence.mode,
        subject: evidence.subject,
        to_count: evidence.toCount,
        cc_count: evidence.ccCount,
        bcc_count: evidence.bccCount,
        first_recipient_name: evidence.firstRecipientName,
      }),

    getCategories: () => ask(_httpStatusError('classification-categories GET'), 'get', CATEGORIES),
    /** Sends all categories, because their order is their priority. */
    putCategories: (categories: readonly WireRecord[]) =>
      ask(_httpStatusError('classification-categories PUT'), 'put', CATEGORIES, { categories }),
    /** The server does not store its suggestion. */
    suggestCategoryViaPrompt: ({ prompt }: Readonly<{ prompt: string }>) =>
      ask(
        createModelRefusal(
          'classification-categories/suggest-via-prompt',
          ({ status }) => new Error(`classification-categories/suggest-via-prompt failed: HTTP ${status}`),
        ),
        'post',
        `${CATEGORIES}/suggest-via-prompt`,
        { prompt },
      ),

    /** Returns a refusal too, because its status distinguishes it from an empty list. */
    getSkills: () => askRaw('get', SKILLS),
    getLibrarySkills: () => ask(skillsError('library'), 'get', `${SKILLS}/library`),
    installLibrarySkill: (publisherDorovId: string, slug: string) =>
      ask(
        skillsError('install'),
        'post',
        `${SKILLS}/library/${encodeURIComponent(publisherDorovId)}/${encodeURIComponent(slug)}/install`,
        {},
      ),
    /** Deletes a skill that the user has written, because it cannot be uninstalled. */
    uninstallSkill: async (slug: string): Promise<void> => {
      const { ok, status, data } = await send(
        'post',
        `/api/v1/skills/me/${encodeURIComponent(slug)}/uninstall`,
        {},
      )
      if (ok) return
      const error = SkillsApiError.fromResponse(status, data, `uninstall ${slug} failed (http ${status})`)
      if (error.code !== SkillsErrorCode.UseDeleteInstead) throw error
      await deleteSkill(slug)
    },
    deleteSkill,
    setSkillAutoExecute: (slug: string, autoExecute: boolean) =>
      setTrigger(slug, 'auto-execute', { auto_execute: autoExecute }),
    /** An empty text removes the user's own condition. */
    setSkillTrigger: (slug: string, triggerSummary: string) =>
      setTrigger(slug, 'trigger', { trigger_summary: triggerSummary }),
    setSkillSchedule: (
      slug: string,
      scheduleConfig: WireRecord,
      timeZoneCity: string,
      emailDelivery?: boolean,
      emailDeliveryAccounts?: readonly string[] | null,
    ) =>
      ask(
        skillsError('schedule'),
        'post',
        skillPath(slug, '/schedule'),
        {
          schedule_config: scheduleConfig,
          time_zone_city: timeZoneCity,
          ...(emailDelivery !== undefined && {
            email_delivery: emailDelivery,
            email_delivery_target: emailDeliveryAccounts?.[0] ?? null,
          }),
        },
        SKILL_MODE_WRITE_TIMEOUT_MS,
      ),
    deleteSkillSchedule: (slug: string) =>
      tell(skillsError('delete-schedule'), 'delete', skillPath(slug, '/schedule')),

    commitRule: (body: WireRecord) =>
      askRaw('post', `${SKILLS}/rules/commit`, body, SKILL_MODE_WRITE_TIMEOUT_MS),
    getRuleReceipt: (requestId: string) =>
      askRaw('get', `${SKILLS}/rules/receipts/${encodeURIComponent(requestId)}`),
    createInboxRules: (body: WireRecord) =>
      askRaw('post', '/api/vu-zodar/inbox-rules/batch-create', body, SKILL_MODE_WRITE_TIMEOUT_MS),
    previewRule: ({ condition, actions, days, limit }: RulePreview) =>
      ask(
        skillsError('preview'),
        'post',
        `${SKILLS}/preview`,
        { condition, actions, days, limit },
        RULE_PREVIEW_TIMEOUT_MS,
      ),
    listRuleActivity: ({ limit, offset, ruleSlug, statuses }: Partial<RuleActivityParams>) =>
      ask(skillsError('activity'), 'get', `${SKILLS}/activity`, {
        limit,
        offset,
        rule_slug: ruleSlug || undefined,
        statuses: statuses?.join(',') || undefined,
      }),

    /** Null when the server does not say, or cannot be reached. */
    getLearningToastSilenced: async (): Promise<boolean | null> => {
      const answer = await send('get', LEARNING_TOAST).catch(() => undefined)
      return wireBoolean(recordOf(answer?.data).silenced) ?? null
    },
    setLearningToastSilenced: async (silenced: boolean): Promise<void> => {
      await send('put', LEARNING_TOAST, { silenced })
    },
  }
}

const skillPath = (slug: string, below = ''): string => `${SKILLS}/${encodeURIComponent(slug)}${below}`
