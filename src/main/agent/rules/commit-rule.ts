// Saves a rule exactly once, even if an answer is lost. The id of a commit is computed from its content, and the server
// keeps a receipt for each id. So a repeated commit has no further effect, and a lost answer can be read later.

import { setTimeout as pause } from 'node:timers/promises'
import { ruleCommitRequestId } from '#shared/agent/rule-commit-id.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import { filledText, type WireRecord, wordOf } from '#shared/read-fields.ts'
import {
  type PublishedRule,
  RULE_RUN_MODES,
  type RuleCommitOutcome,
  type RuleCommitParams,
} from '#shared/types/email-rules.ts'
import type { EmailBrainApi, RawAnswer } from '../../ai/brain/api.ts'
import { _extractErrorDetail } from '../../ai/brain/api-errors.ts'

type Transport = Pick<EmailBrainApi, 'commitRule' | 'getRuleReceipt'>
type Waits = Readonly<{
  sleep?: (waitMs: number) => Promise<unknown>
  /** The waits before each attempt to read the receipt of a lost commit. */
  pollDelaysMs?: readonly number[]
}>

const RULE_RECEIPT_POLL_DELAYS_MS = [1000, 2000, 4000, 8000]

/** Never rejects because of a missing answer. The outcome is "unknown" then, with the id for the next commit. */
export const commitEmailRule = async (
  transport: Transport,
  params: RuleCommitParams,
  { sleep = pause, pollDelaysMs = RULE_RECEIPT_POLL_DELAYS_MS }: Waits = {},
): Promise<RuleCommitOutcome> => {
  const settled = await settlePending(transport, params)
  if (!settled) return { kind: 'unknown', requestId: params.pendingRequestId ?? '' }

  const requestId = ruleCommitRequestId(settled)
  const answer = await ignoreFailure(transport.commitRule(commitBody(settled, requestId)))
  const outcome = answer && mapCommitResponse(answer, settled)
  if (outcome) return outcome

  let published: PublishedRule | undefined
  for (const delayMs of pollDelaysMs) {
    await sleep(delayMs)
    const receipt = await ignoreFailure(transport.getRuleReceipt(requestId))
    if (receipt?.status === 404) break
    if (!receipt || !isOk(receipt)) continue
    const rule = parseRuleReceipt(receipt.data)
    if (rule) return { kind: 'saved', receipt: rule }
    published = receiptRule(receipt.data) ?? published
  }
  const { slug, revision } = published ?? { slug: settled.slug, revision: settled.expectedRevision }
  return { kind: 'unknown', requestId, ...(slug && { slug, ...(revision && { revision }) }) }
}

/**
 * Returns what to commit after an earlier commit with an unknown outcome. If that has worked, the new commit changes
 * its rule. Undefined while the outcome cannot be found out.
 */
const settlePending = async (
  transport: Transport,
  params: RuleCommitParams,
): Promise<RuleCommitParams | undefined> => {
  const { pendingRequestId, slug } = params
  if (!pendingRequestId || pendingRequestId === ruleCommitRequestId(params)) return params
  const receipt = await ignoreFailure(transport.getRuleReceipt(pendingRequestId))
  if (receipt?.status === 404) return params
  const rule = receipt && isOk(receipt) && receiptRule(receipt.data)
  if (!rule) return undefined
  return slug && slug !== rule.slug ? params : { ...params, slug: rule.slug, expectedRevision: rule.revision }
}

const commitBody = (params: RuleCommitParams, requestId: string): WireRecord => {
  const {
    title,
    triggerCondition,
    actionBodyMd,
    runMode,
    dezarudAgentId,
    slug,
    expectedRevision = '',
  } = params
  return {
    request_id: requestId,
    confirmed: true,
    title: title.trim(),
    trigger_condition: triggerCondition.trim(),
    action_body_md: actionBodyMd,
    run_mode: runMode,
    ...(dezarudAgentId && { dezarud_agent_id: dezarudAgentId }),
    ...(slug && { slug, expected_revision: expectedRevision }),
  }
}

/** Undefined while the outcome is unknown. */
const mapCommitResponse = (answer: RawAnswer, { slug }: RuleCommitParams): RuleCommitOutcome | undefined => {
  const { status, data } = answer
  if (isOk(answer)) {
    const receipt = parseRuleReceipt(data)
    return receipt && { kind: 'saved', receipt }
  }
  if (status === 0 || status >= 500) return undefined
  const { code } = _extractErrorDetail(data)
  if (status === 409) {
    if (code !== 'partial_success') return { kind: 'conflict', code: code || 'conflict' }
    const detail = recordOf(data?.detail)
    return { kind: 'enable_failed', slug: textOf(detail.slug), revision: textOf(detail.revision) }
  }
  if ((status === 404 || status === 410) && slug) return { kind: 'rule_gone' }
  return { kind: 'rejected', code: code || 'http_error', status }
}

/** Returns the rule of a completed commit. */
const parseRuleReceipt = (data: WireRecord | null): PublishedRule | undefined =>
  data?.status === 'complete' ? receiptRule(data) : undefined

/** Returns the rule, also if the commit is not complete yet. */
const receiptRule = (data: WireRecord | null): PublishedRule | undefined => {
  const rule = recordOf(data?.rule)
  const slug = filledText(rule.slug)
  if (!slug || typeof rule.revision !== 'string') return undefined
  return {
    slug,
    revision: rule.revision,
    triggerCondition: textOf(rule.trigger_condition),
    runMode: wordOf(RULE_RUN_MODES, rule.run_mode) ?? 'on_demand',
    executionKind: textOf(rule.execution_kind),
  }
}

const isOk = ({ status }: RawAnswer): boolean => status >= 200 && status < 300

/** Ignores failures, for requests that may have been lost, or whose answers may have been. */
const ignoreFailure = (answer: Promise<RawAnswer>): Promise<RawAnswer | undefined> =>
  answer.catch(() => undefined)
