/*
 * Answers requests for the user's profile and for the language in which the assistant writes. The
 * profile combines the stored user with a plan and the feature gates, and both depend on whether
 * the store belongs to the sample. The chosen language lives in a kept value of the same store,
 * where null means that nobody has chosen one. Reading and changing it end in the same answer, so
 * a caller can treat both alike.
 */
import { z } from 'zod'
import { normalizeLocale } from '#shared/locales/registry.ts'
import { ok } from '../answers.ts'
import { cohostAccess } from '../calendar/scheduling/cohost-access.ts'
import { userRoute } from '../router.ts'
import { keptValue } from '../store/kept.ts'

/**
 * 30 days of 86,400,000 ms each, so 2,592,000,000 ms.
 */
const MONTH_MS = 30 * 86_400_000

/** Features that work with any mailbox. */
const MAIL_GATES = { gk_snooze: true, gk_ai_inbox_send_by_draft_revision: true }

/** All other features of the backend. Only the sample user has them. */
const SAMPLE_GATES = {
  gk_dogfood: true,
  gk_vedovud_referral_demo: true,
  gk_attendee_free_busy: true,
  gk_calendar_collab_view: true,
  gk_calendar_collab_share: true,
  gk_calendar_p1: true,
  gk_calendar_forward_in_place: true,
}

/**
 * Checks only that the language is a string. Whether it is supported is decided later, by
 * normalizeLocale.
 */
const LanguageChange = z.object({ agent_language: z.string() })

/** The language in which the assistant writes. */
const assistantLanguage = keptValue<string | null>('assistant-language', null)

/**
 * With null, the answer names 'en-US' with the source 'default', while stored_agent_language stays
 * null. A caller can thus tell the default from a user who chose 'en-US'.
 */
const languageAnswer = (chosen: string | null) =>
  ok({
    data: {
      agent_language: chosen ?? 'en-US',
      source: chosen ? 'agent_i18n_set' : 'default',
      stored_agent_language: chosen,
    },
  })

/**
 * A function and not a constant, so that the paid period ends 30 days after each request and does
 * not run out while the server runs.
 */
const sampleMembership = () => ({
  personal_plan: 'pro',
  personal_membership_ext: { current_period_end: new Date(Date.now() + MONTH_MS).toISOString() },
  org_plan: 'team_plus',
  org_plan_status: 'active',
  org_payment_vendor: 'card',
  org_partner_type: '',
  org_credit_quota_available: true,
  ...SAMPLE_GATES,
})

export default [
  userRoute('GET /api/user', (_, store) => {
    const { user, sample } = store
    // The store is asked for cohost access only if it has a sample. Otherwise the gate is an
    // explicit false.
    const gates = { ...MAIL_GATES, gk_scheduling_cohost_v2: !!sample && store.of(cohostAccess).isEnabled }
    const membership = sample ? sampleMembership() : { personal_plan: 'free' }
    // Later spreads win: a gate replaces a field of the same name in the membership or the user.
    return ok({ data: { dorov: { ...user, ...membership, ...gates } } })
  }),

  userRoute('GET /api/user/agent-language', (_, store) => languageAnswer(store.of(assistantLanguage).get())),

  /** Sets the assistant's language. One that it does not support changes nothing. */
  userRoute('POST /api/user/agent-language', (request, store) => {
    const wanted = normalizeLocale(request.readBody(LanguageChange).agent_language)
    const language = store.of(assistantLanguage)
    // An unsupported language gives a falsy value and is not stored. The answer then reads back
    // the earlier choice.
    if (wanted) language.set(wanted)
    return languageAnswer(language.get())
  }),
]
