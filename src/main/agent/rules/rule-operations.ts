// Manages the user's rules for mail. Requests are bound to the user who has made them: a commit that is repeated or
// looked up after a sign-out must not reach the next user's rules or mail.

import { setTimeout as pause } from 'node:timers/promises'
import type { WireRecord } from '#shared/read-fields.ts'
import type {
  InboxRulesCreateOutcome,
  InboxRulesCreateParams,
  RuleActivityPage,
  RuleActivityParams,
  RuleCommitOutcome,
  RuleCommitParams,
} from '#shared/types/email-rules.ts'
import type { EmailBrainApi } from '../../ai/brain/api.ts'
import type { BrainContext } from '../../ai/brain/context.ts'
import { commitEmailRule } from './commit-rule.ts'
import { createInboxRules } from './inbox-rules.ts'
import { normalizeRuleActivityPage, sanitizeRuleActivityParams } from './rule-activity.ts'

export const ruleOperations = ({ requireUser }: BrainContext) => ({
  /** Returns the server's answer on which mail a condition would match. */
  previewRule: async (request: Parameters<EmailBrainApi['previewRule']>[0]): Promise<WireRecord> =>
    requireUser().api.previewRule(request),
  commitRule: async (rule: RuleCommitParams): Promise<RuleCommitOutcome> => {
    const { api, over } = requireUser()
    return commitEmailRule(api, rule, { sleep: waitMs => pause(waitMs, undefined, { signal: over }) })
  },
  createInboxRules: async (request: InboxRulesCreateParams): Promise<InboxRulesCreateOutcome> =>
    createInboxRules(requireUser().api, request),
  listRuleActivity: async (page?: Partial<RuleActivityParams>): Promise<RuleActivityPage> =>
    normalizeRuleActivityPage(await requireUser().api.listRuleActivity(sanitizeRuleActivityParams(page))),
})
