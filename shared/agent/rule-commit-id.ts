import { digestOf } from '#shared/digest.ts'
import type { RuleCommitParams } from '#shared/types/email-rules.ts'

const REQUEST_ID_LENGTH = 40

/** Derives the id from the rule's content, so that the server carries out a repeated commit once. */
export const ruleCommitRequestId = (params: RuleCommitParams): string => {
  const { idempotencyScope, slug = '', expectedRevision = '', runMode, dezarudAgentId } = params
  const content = [
    idempotencyScope,
    slug,
    expectedRevision,
    params.title.trim(),
    params.triggerCondition.trim(),
    params.actionBodyMd.trim(),
    runMode,
    ...(dezarudAgentId ? [dezarudAgentId] : []),
  ]
  return `rule-${digestOf(JSON.stringify(content)).toHex().slice(0, REQUEST_ID_LENGTH)}`
}
