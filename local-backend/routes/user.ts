import { normalizeLocale } from '#shared/locales/registry.ts'
import { json } from '../answers.ts'
import { userRoute } from '../sessions.ts'

const MONTH_MS = 30 * 86_400_000

/** Everything that the backend can switch on for a user. */
const GATES = {
  gk_dogfood: true,
  gk_vedovud_referral_demo: true,
  gk_attendee_free_busy: true,
  gk_calendar_collab_view: true,
  gk_calendar_collab_share: true,
  gk_scheduling_cohost_v2: true,
  gk_snooze: true,
  gk_calendar_p1: true,
  gk_calendar_forward_in_place: true,
  gk_ai_inbox_send_by_draft_revision: true,
}

/** In which the assistant writes. */
const assistantLanguage = (): { chosen?: string } => ({})

const languageAnswer = ({ chosen }: ReturnType<typeof assistantLanguage>) =>
  json({
    status: 0,
    data: {
      agent_language: chosen ?? 'en-US',
      source: chosen ? 'agent_i18n_set' : 'default',
      stored_agent_language: chosen ?? null,
    },
  })

export default [
  userRoute('GET /api/user', (_request, _store, { id, email, name }) => {
    const ownPlan = {
      personal_plan: 'pro',
      personal_membership_ext: { current_period_end: new Date(Date.now() + MONTH_MS).toISOString() },
    }
    const organisation = {
      org_plan: 'team_plus',
      org_plan_status: 'active',
      org_payment_vendor: 'card',
      org_partner_type: '',
      org_credit_quota_available: true,
    }
    return json({ status: 0, data: { dorov: { id, email, name, ...ownPlan, ...organisation, ...GATES } } })
  }),

  userRoute('GET /api/user/agent-language', (_, store) => languageAnswer(store.of(assistantLanguage))),

  /** A language that the assistant does not write leaves the one before. */
  userRoute('POST /api/user/agent-language', (request, store) => {
    const { agent_language: wanted } = request.json() as { agent_language?: string }
    const language = store.of(assistantLanguage)
    language.chosen = normalizeLocale(wanted) ?? language.chosen
    return languageAnswer(language)
  }),
]
