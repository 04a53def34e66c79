// Shows which mail a rule would match.

import { collectRuleMatchSamples } from '#main/agent/rules/local-estimate.ts'
import { normalizeRulePreviewResponse, previewRuleMatches } from '#main/agent/rules/match-preview.ts'
import type { EmailBrainService } from '#main/ai/brain/service.ts'
import type { ZaraSearchJudge } from '#main/ai/search/judge.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { listRecentLocal } from '#main/mail/mailbox/accounts/small-reads.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import type { AuthService } from '#main/session/auth-service.ts'
import { holdSession } from '#main/session/hold-session.ts'
import type { UserInfoService } from '#main/session/profile/user-profile.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { answer } from '../envelope.ts'
import { fieldsOf } from '../error-fields.ts'
import { isDogfoodUser } from '../gates.ts'
import type { HandlersOf } from '../registrar.ts'

export type EmailBrainServices = Readonly<{
  auth: Pick<AuthService, 'getSessionId'>
  userInfo: Pick<UserInfoService, 'getUserCenterInfo' | 'refresh'>
  mailService: Pick<MailService, 'context' | 'waitForOpening'>
  emailBrain: Pick<EmailBrainService, 'previewRule'>
  zaraSearchJudge: Pick<ZaraSearchJudge, 'judgeRuleMatch'>
}>

/**
 * Limit for the local estimate. It is set after the window fields are spread, so a request cannot
 * raise it.
 */
const RULE_MATCH_MAX_CANDIDATES = 200

const log = getLogger('main')

export const emailBrainHandlers = (services: EmailBrainServices) => {
  const { auth, userInfo, mailService, emailBrain, zaraSearchJudge } = services
  return {
    previewRuleMatches: (_window, request) =>
      answer(async () => {
        // Taken before the first await, so it belongs to the session in which the page asked. The
        // check is repeated before each judgement and before the preview goes back; if it throws,
        // the page gets no preview.
        const requireSession = holdSession(auth)
        try {
          const preview = await previewRuleMatches(request, {
            server: async asked => normalizeRulePreviewResponse(await emailBrain.previewRule(asked)),
            onFallback(reason, error) {
              // The defaults fill in only undefined fields, so an error with neither status nor
              // code is logged as none and none.
              const { status = 'none', code = 'none' } = fieldsOf(error)
              log.warn('[Bridge] Rule preview using local estimate', { reason, status, code })
            },
            async fallback({ condition, ...window }) {
              // Users outside this gate get an empty, unapplied result before the mailbox is
              // awaited or the judge is asked.
              if (!(await isDogfoodUser(userInfo)))
                return { applied: false, reason: 'not_enabled', samples: [] }
              return collectRuleMatchSamples(
                condition,
                '',
                {
                  async recall(limit, sinceMs) {
                    // The wait must come first, since the next line reads the context of the
                    // opened mailbox.
                    await mailService.waitForOpening()
                    return listRecentLocal(mailService.context, limit, sinceMs)
                  },
                  judge(words, emails, context) {
                    // Recall may have waited long enough for the session to change, so it is
                    // checked again before the e-mails are handed over.
                    requireSession()
                    return zaraSearchJudge.judgeRuleMatch(words, emails, { context })
                  },
                },
                { ...window, maxCandidates: RULE_MATCH_MAX_CANDIDATES },
              )
            },
          })
          requireSession()
          return preview
        } catch (error) {
          const channel = channelOf('emailBrain', 'previewRuleMatches')
          log.error(`[Bridge] ${channel} failed`, { reason: error })
          // Logged here and thrown on, so that answer still decides what the page receives.
          throw error
        }
      }),
  } satisfies Partial<HandlersOf<'emailBrain'>>
}
