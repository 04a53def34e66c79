// Reads how the server has sorted the day's mail. A field of the wrong type counts as missing, and every field may be
// missing.

import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  firstOf,
  omitUndefined,
  recordOf,
  recordsIn,
  stringsIn,
  type WireRecord,
  wireBoolean,
  wireList,
  wireNumber,
  wireText,
} from '#shared/read-fields.ts'
import type { CardHomeSummary } from '#shared/types/card-home.ts'

/**
 * These types are derived from the parsers, so a field added to or removed from a parser changes
 * what adapt-triage.ts can read, without a second declaration to maintain.
 */
export type TriageResponse = ReturnType<typeof parseTriageResponse>
export type TriageItem = ReturnType<typeof parseItem>
export type TriageEmail = ReturnType<typeof parseEmail>
export type TriageDraft = ReturnType<typeof parseDraft>

/**
 * Builds the complete structure whatever the answer contains, so that adaptTriageResponse can
 * filter and map the four lists without checking them first.
 */
export const parseTriageResponse = (answer: WireRecord) => ({
  asOf: wireText(answer.as_of),
  accountCount: wireList(answer.accounts).filter(isAccount).length,
  quickWin: parseItems(answer.quick_win),
  needsYou: parseItems(answer.needs_you),
  justArchive: parseItems(answer.just_archive),
  cleanup: parseItems(answer.cleanup),
  classifiedCount: wireNumber(recordOf(answer.coverage).classified),
  pipelineHealth: parseHealth(recordOf(answer.pipeline_health)),
  bootstrap: parseBootstrap(answer.bootstrap),
  terminalHidden: wireNumber(answer.terminal_hidden),
})

/** Whether an entry is an address, or a record that contains one. */
const isAccount = (entry: unknown): boolean =>
  wireText(isRecord(entry) ? firstOf(entry, 'account', 'email', 'account_email') : entry).trim() !== ''

/**
 * Items without an id are dropped, because cards take over this id and aiGenerate finds them by
 * it.
 */
const parseItems = (list: unknown) =>
  recordsIn(list)
    .map(parseItem)
    .filter(({ id }) => id !== '')

/**
 * Combines field names from several server formats into one shape. Where two sources are joined by
 * || an empty text also leads to the second one; where they are joined by ?? only a missing value
 * does.
 */
const parseItem = (item: WireRecord) => {
  const unsubscribe = recordOf(item.unsubscribe)
  const { capability } = unsubscribe
  // Messages without an id are removed here, so an item whose messages all lack one has an empty
  // list, and emailsOf then builds a message from the item itself. For safety to unsubscribe, an
  // explicit false in "safe_unsubscribe" wins over true in "unsubscribe.safe", and false is
  // assumed when neither is given. The capability is tested before String, which would otherwise
  // turn a missing value into the text "undefined"; true becomes "true".
  return {
    ...parsePlace(item),
    id: wireText(item.id),
    /** Newer servers list the messages. Older ones describe the only message in the item itself. */
    emails: recordsIn(item.emails)
      .map(parseEmail)
      .filter(({ emailId }) => emailId),
    emailId: filledText(item.email_id) ?? filledText(item.first_email_id),
    summary: wireText(item.summary).trim() || wireText(item.ai_summary).trim(),
    state: wireText(item.state),
    draft: parseDraft(item.draft),
    options: recordsIn(item.options).map(parseOption),
    directionOptions: recordsIn(item.direction_options).map(parseDirection),
    actionType: wireText(recordOf(item.action).type),
    cleanupReason: wireText(item.cleanup_reason),
    isSafeToUnsubscribe: wireBoolean(item.safe_unsubscribe) ?? wireBoolean(unsubscribe.safe) ?? false,
    unsubscribe: omitUndefined({
      method: filledText(unsubscribe.method),
      url: filledText(unsubscribe.url),
      // Some servers send a boolean or a number here.
      capability: capability === undefined || capability === null ? undefined : String(capability),
    }),
  }
}

/**
 * hasAttachments is left undefined when the server does not say, which lets toEmail decide by the
 * number of attachments.
 */
const parseEmail = (email: WireRecord) => ({
  ...parsePlace(email),
  emailId: filledText(email.email_id),
  to: stringsIn(email.to),
  cc: stringsIn(email.cc),
  bcc: stringsIn(email.bcc),
  references: stringsIn(email.references),
  snippet: wireText(email.snippet),
  hasAttachments: wireBoolean(email.has_attachments),
  attachments: recordsIn(email.attachments).map(file => ({
    id: wireText(file.id),
    name: wireText(file.name),
    mimeType: wireText(file.mime_type),
    size: wireNumber(file.size_bytes),
  })),
})

/** The fields that items and their messages share. */
const parsePlace = (record: WireRecord) => ({
  messageId: filledText(record.message_id),
  threadId: filledText(record.thread_id),
  conversationId: filledText(record.conversation_id),
  accountId: filledText(record.account_id),
  accountEmail: filledText(record.account_email) ?? filledText(record.account),
  platform: filledText(record.platform),
  folderId: filledText(record.folder_id),
  subject: wireText(record.subject),
  sender: wireText(record.sender),
  senderEmail: wireText(record.sender_email),
  receivedAt: wireText(record.received_at),
})

/**
 * Accepts a draft record and also a direction option, which carries the same text fields itself.
 * If "body_text" is empty, the text in "draft" is used.
 */
const parseDraft = (value: unknown) => {
  const draft = recordOf(value)
  return {
    to: stringsIn(draft.to),
    cc: stringsIn(draft.cc),
    bcc: stringsIn(draft.bcc),
    subject: wireText(draft.subject),
    bodyText: wireText(draft.body_text) || wireText(draft.draft),
    bodyHtml: wireText(draft.body_html),
    contentType: filledText(draft.content_type),
  }
}

/**
 * The prompt stands in for whatever is missing: { option_id: "a", prompt: "Say yes" } gets "Say
 * yes" as both label and preview. The preview matters beyond display, as aiGenerate makes it the
 * body of the reply.
 */
const parseOption = (option: WireRecord) => ({
  id: choiceIdOf(option),
  label: wireText(option.name).trim() || wireText(option.prompt).trim(),
  preview: parseDraft(option.draft).bodyText || wireText(option.prompt),
})

/**
 * Here the text lies in the option itself, not in a nested draft. { id: "2", direction: "Decline",
 * draft: "Sorry, no." } becomes id "2" with label "Decline" and preview "Sorry, no.".
 */
const parseDirection = (option: WireRecord) => ({
  id: choiceIdOf(option),
  label: wireText(option.label).trim() || wireText(option.direction).trim(),
  preview: parseDraft(option).bodyText || wireText(option.ai_prompt),
})

/**
 * Empty when both fields are missing. The choice is still parsed, and toCard leaves it out.
 */
const choiceIdOf = (option: WireRecord): string => wireText(option.option_id) || wireText(option.id)

/**
 * The two times are omitted when missing, whereas status and reasons are always present.
 */
const parseHealth = (health: WireRecord): CardHomeSummary['pipelineHealth'] => ({
  status: wireText(health.status, 'unknown'),
  ...omitUndefined({
    lastBriefAt: filledText(health.last_brief_at),
    lastWebhookOkAt: filledText(health.last_webhook_ok_at),
  }),
  degradedReasons: stringsIn(health.degraded_reasons),
})

const parseBootstrap = (bootstrap: unknown): CardHomeSummary['bootstrap'] => {
  // An answer without this record counts as ready, so nothing waits for progress that is not
  // reported.
  if (!isRecord(bootstrap)) return { allReady: true, perAccount: [] }
  // Once the record exists, only the boolean true means ready; a missing field or the text "true"
  // does not.
  return {
    allReady: bootstrap.all_ready === true,
    perAccount: recordsIn(bootstrap.per_account).map(entry => {
      // The counts are read with finiteNumber, so an unknown progress is left out and stays
      // distinct from a reported 0.
      const progress = recordOf(entry.progress)
      return {
        account: wireText(entry.account),
        state: wireText(entry.state, 'queued'),
        ...omitUndefined({
          stageLabel: filledText(progress.stage_label),
          messagesFetched: finiteNumber(progress.messages_fetched),
          messagesTotalEstimated: finiteNumber(progress.messages_total_estimated),
          percent: finiteNumber(progress.percent),
          startedAt: filledText(entry.started_at),
          updatedAt: filledText(entry.updated_at),
          completedAt: filledText(entry.completed_at),
          error: filledText(entry.error),
        }),
      }
    }),
  }
}
