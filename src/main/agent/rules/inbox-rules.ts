// Creates filters in the user's Gmail or Outlook account, through the server and several at once.

import { setTimeout as pause } from 'node:timers/promises'
import { isRecord, recordOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber, omitUndefined, type WireRecord, wordOf } from '#shared/read-fields.ts'
import {
  INBOX_RULE_STATUSES,
  INBOX_RULES_REAUTH_BLOCKS,
  type InboxRuleResult,
  type InboxRulesCreateOutcome,
  type InboxRulesCreateParams,
  type InboxRulesReauth,
} from '#shared/types/email-rules.ts'
import type { EmailBrainApi } from '../../ai/brain/api.ts'

type Transport = Pick<EmailBrainApi, 'createInboxRules'>

/**
 * Only these statuses lead to a second attempt. A 409 also means that the server is busy, but is
 * reported at once.
 */
const RETRY_LATER: readonly number[] = [429, 503]
const RETRY_WAIT_MS = 1500

/**
 * Expected refusals are returned as outcomes, while an answer that cannot be interpreted throws. A
 * failure of the transport itself is passed on without a second attempt.
 */
export const createInboxRules = async (
  transport: Transport,
  params: InboxRulesCreateParams,
  retryWaitMs = RETRY_WAIT_MS,
): Promise<InboxRulesCreateOutcome> => {
  const body = createBody(params)
  let answer = await transport.createInboxRules(body)
  if (RETRY_LATER.includes(answer.status)) {
    await pause(retryWaitMs)
    // The same body is sent again. If the answer now has any other status, it goes through the
    // checks below like a first answer.
    answer = await transport.createInboxRules(body)
    if (RETRY_LATER.includes(answer.status)) return { kind: 'unavailable' }
  }
  const { status } = answer
  const data = recordOf(answer.data)
  if (status === 409) return { kind: 'busy' }
  if (status === 400) {
    const { error_code: code, rule_id: ruleId } = data
    return {
      kind: 'rejected',
      code: typeof code === 'string' ? code : 'INVALID_REQUEST',
      ...(typeof ruleId === 'string' && { ruleId }),
    }
  }
  // This comes after 409 and 400, which need no results. Any other status than 200 throws, even if
  // it carries a list, and so does a 200 without one.
  if (status !== 200 || !Array.isArray(data.results))
    throw new Error(`inbox rules create failed: HTTP ${status}`)
  return {
    kind: 'done',
    results: data.results.map(requireResult),
    ...omitUndefined({
      reauth: parseReauth(data.reauth),
      reauthBlocked: wordOf(INBOX_RULES_REAUTH_BLOCKS, data.reauth_blocked),
    }),
  }
}

const createBody = ({ account, provider, rules, ...options }: InboxRulesCreateParams): WireRecord => ({
  account,
  provider,
  rules,
  apply_to_existing: options.applyToExisting,
  ...(options.existingOnly && { existing_only: true }),
})

/**
 * One unreadable entry makes the whole answer fail, so the caller cannot mistake a shortened list
 * for the complete one.
 */
const requireResult = (entry: unknown): InboxRuleResult => {
  const result = parseResult(entry)
  if (!result) throw new Error('inbox rules create returned an unreadable result')
  return result
}

const parseResult = (entry: unknown): InboxRuleResult | undefined => {
  const { id, status: word, backfill } = recordOf(entry)
  const status = wordOf(INBOX_RULE_STATUSES, word)
  if (typeof id !== 'string' || !status) return undefined
  return { id, status, ...(isRecord(backfill) && { backfill: parseBackfill(backfill) }) }
}

/**
 * Flags count only as a literal true. An unusable count is left out instead of being reported as
 * zero.
 */
const parseBackfill = (backfill: WireRecord): InboxRuleResult['backfill'] => {
  const processed = finiteNumber(backfill.processed)
  return {
    ok: backfill.ok === true,
    ...(processed !== undefined && { processed }),
    ...(backfill.truncated === true && { truncated: true }),
    ...(backfill.unsupported === true && { unsupported: true }),
  }
}

/**
 * Reads from the address of the consent page which permissions the account lacks. The page itself is not opened,
 * because the application has its own.
 */
const parseReauth = (value: unknown): InboxRulesReauth | undefined => {
  const address = filledText(recordOf(value).oauth_url) ?? ''
  const [, provider, query = ''] = /\/api\/oauth\/(google|microsoft)\/incremental\?(.*)/.exec(address) ?? []
  // The last non-empty "scopes" parameter wins. In "scopes=a&x=1&scopes=Mail.Read%20b&scopes="
  // that is the second, decoded to "Mail.Read b". A parameter such as "x_scopes" does not match,
  // because the pattern starts at the beginning of the part.
  const encoded = query
    .split('&')
    .findLast(part => /^scopes=./.test(part))
    ?.slice('scopes='.length)
  if (!provider || !encoded) return undefined
  // Decoding throws for a broken escape such as "%E0". The results are still valid then, so only
  // the hint about permissions is dropped.
  try {
    return { platform: provider === 'google' ? 'google' : 'outlook', scopes: decodeURIComponent(encoded) }
  } catch {
    return undefined
  }
}
