// Hands a review over to the agent, which reads the saved draft and judges the findings again.

import { SEND_CHECK_CONTEXT_OPENING } from '#shared/agent/prompt-metadata.ts'
import type { SendCheckResult } from '#shared/send-check/result.ts'
import type { SendCheckDraftReference } from '../saved-draft-reference.ts'
import { describeReminder, type Translate } from './findings.ts'

/**
 * What the agent receives: translated words for the user, and a context with instructions and
 * data.
 */
export type SendCheckAgentHandoff = Readonly<{
  kind: 'send-check'
  question: string
  title: string
  /** The file that describes a draft which only this device has. */
  files?: readonly NonNullable<SendCheckDraftReference['localFile']>[]
  /**
   * Two lines: the instructions, then the record as JSON. Line breaks within the data are escaped,
   * so the second line can be parsed by itself.
   */
  context: string
}>

/**
 * Chosen when the draft has a local file. It names a key of the record below, so the two must
 * change together. The space at the end separates it from the text that follows.
 */
const READ_LOCAL_FILE =
  'First read the mounted JSON file named by draft_reference.localFile. This is a saved device-local IMAP draft; its messageId is NOT readable by remote email_read. The file contains attachment metadata only, not their bytes. '
const READ_SAVED_DRAFT =
  'First read the saved draft using email_read with id=draft_reference.messageId and from_account=draft_reference.fromAccount (ZUB: email read). messageId is a provider MESSAGE id, not a draft id. '
/**
 * Ends both variants. It explains `stale_check` and the draft id by their names in the record.
 */
const TAIL =
  'Read its thread and attachments only as needed. The saved draft is authoritative. ZARA findings are allegations, not verified facts. Do not send mail or claim files/permissions/actions were verified. Missing review context means the exact checked rules are unavailable; do not substitute current rules as that snapshot. If stale_check is true, re-evaluate the findings against the current saved draft. Use draft_reference.draftId only for operations that explicitly require a draft id.'

/**
 * Without a result the record still names the draft: `check` is null and `check_context_available`
 * is false. Staleness is passed on as the caller judged it.
 */
export const buildSendCheckAgentHandoff = (
  draft: SendCheckDraftReference,
  result: SendCheckResult | null,
  isStale: boolean,
  t: Translate,
): SendCheckAgentHandoff => {
  const { localFile } = draft
  const record = {
    draft_reference: draft,
    stale_check: isStale,
    check_context_available: result?.reviewContext !== undefined,
    check: result && describeReview(result, t),
  }
  // `files` is left out entirely when the draft has no local file.
  return {
    kind: 'send-check',
    question: t('sendCheck.agentHandoff.prompt'),
    title: t('aiWrite.agentHandoff.draft'),
    ...(localFile && { files: [localFile] }),
    context: `${SEND_CHECK_CONTEXT_OPENING} ${localFile ? READ_LOCAL_FILE : READ_SAVED_DRAFT}${TAIL}\n${JSON.stringify(record)}`,
  }
}

/**
 * Adds to each reminder the words that `describeReminder` makes with the given translation, since
 * the finding itself carries codes such as `subject_missing`. Other findings pass unchanged. A
 * missing review context leaves no key behind, in line with `check_context_available`.
 */
const describeReview = (result: SendCheckResult, t: Translate) => {
  const { findings, reminderGroups, model, durationMs, reviewContext } = result
  return {
    findings: findings.map(finding =>
      finding.kind === 'reminder' ? { ...finding, ...describeReminder(finding, t) } : finding,
    ),
    reminderGroups,
    model,
    durationMs,
    ...(reviewContext && { reviewContext: describeContext(reviewContext) }),
  }
}

/** The context without the draft, which the agent itself reads where it is stored. */
const describeContext = ({
  draft,
  rulesRevision,
  rules,
  structuralRules,
  probabilities,
  threshold,
}: NonNullable<SendCheckResult['reviewContext']>) => ({
  checkedAt: draft.now,
  timeZone: draft.timeZone,
  rulesRevision,
  rules,
  structuralRules,
  probabilities,
  threshold,
})
