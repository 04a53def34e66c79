// The usage events of the assistant, one builder each. Lengths and counts go out as buckets, projects as short hashes.

import { eventsOf, type TelemetryEvent } from './build-event.ts'
import { bucketCount, givenCode, rounded, shortHash } from './values.ts'

/**
 * Binds the domain, so each event below carries the domain "agent" and the event version before
 * its own properties.
 */
const agentEvent = eventsOf('agent')

// Conversations

export const buildAgentMessageSent = (input: {
  inputMode: 'text' | 'voice' | 'slash'
  /**
   * Only the length is asked for, not the text, and it reaches the event as a bucket.
   */
  textLength: number
  hasImages: boolean
  hasFiles: boolean
  attachmentCount: number
  hasSkill: boolean
  attachContext: boolean
  autoSend: boolean
  source: string
  /**
   * When it is missing, buildEvent leaves turn_index out.
   */
  turnIndex?: number
  projectId?: string | null
}): TelemetryEvent =>
  agentEvent('agent_message_sent', {
    input_mode: input.inputMode,
    text_len_bucket: bucketCount(input.textLength),
    has_images: input.hasImages,
    has_files: input.hasFiles,
    attachment_count_bucket: bucketCount(input.attachmentCount),
    has_skill: input.hasSkill,
    attach_context: input.attachContext,
    auto_send: input.autoSend,
    source: input.source,
    turn_index: input.turnIndex,
    project_id_hash: shortHash(input.projectId),
  })

/**
 * An empty action is left out by buildEvent, and the event then goes out without it.
 */
export const buildAgentEmailBodyInteraction = ({ action }: { action: string }): TelemetryEvent =>
  agentEvent('agent_email_body_interaction', { action })

export const buildAgentTurnCompleted = (input: {
  result: string
  durationMs: number
  /**
   * Passes through givenCode instead of going out as given.
   */
  errorType?: string | null
  turnIndex?: number
  projectId?: string | null
}): TelemetryEvent =>
  agentEvent('agent_turn_completed', {
    result: input.result,
    duration_ms: rounded(input.durationMs),
    error_type: givenCode(input.errorType),
    turn_index: input.turnIndex,
    project_id_hash: shortHash(input.projectId),
  })

/** Sent when an address belongs to several connected accounts, and it is unclear which of them is meant. */
export const buildAgentAccountResolveAmbiguous = (input: {
  surface: string
  /**
   * Goes out as the exact number, not as a bucket.
   */
  candidateCount: number
}): TelemetryEvent =>
  agentEvent('agent_account_resolve_ambiguous', {
    surface: input.surface,
    candidate_count: input.candidateCount,
  })

/**
 * Shared by the started, succeeded and failed events, so that all three can be compared by the
 * same properties.
 */
type ChatDelete = { surface: string; wasOpen: boolean }

export const buildAgentChatDeleteStarted = ({ surface, wasOpen }: ChatDelete): TelemetryEvent =>
  agentEvent('agent_chat_delete_started', { surface, was_open: wasOpen })

export const buildAgentChatDeleteSucceeded = ({ surface, wasOpen }: ChatDelete): TelemetryEvent =>
  agentEvent('agent_chat_delete_succeeded', { surface, was_open: wasOpen })

/**
 * Adds the cause to the properties of the other two delete events.
 */
export const buildAgentChatDeleteFailed = (
  input: ChatDelete & { reason: 'generating' | 'server' },
): TelemetryEvent =>
  agentEvent('agent_chat_delete_failed', {
    surface: input.surface,
    was_open: input.wasOpen,
    reason: givenCode(input.reason),
  })

/**
 * The outcome becomes the end of the event name: "failed" gives agent_dezarud_chat_failed. A new
 * outcome therefore creates a new event name.
 */
export const buildAgentDezarudChatOutcome = (input: {
  outcome: 'started' | 'succeeded' | 'failed'
  operation: string
  durationMs?: number
}): TelemetryEvent =>
  agentEvent(`agent_dezarud_chat_${input.outcome}`, {
    operation: input.operation,
    duration_ms: rounded(input.durationMs),
  })

// To-dos done with one click

export const buildAgentTodoQuickActionClicked = (input: {
  surface: string
  action: string
  route: string
  prefilled: boolean
  /**
   * Null is turned into undefined below, because buildEvent keeps null but leaves undefined out.
   */
  todoKind?: string | null
}): TelemetryEvent =>
  agentEvent('agent_todo_quick_action_clicked', {
    surface: input.surface,
    action: input.action,
    route: input.route,
    prefilled: input.prefilled,
    todo_kind: input.todoKind ?? undefined,
  })

/**
 * The result "success" gives a name ending in "succeeded". A reason passed along with a success is
 * dropped, since undefined properties are left out: a success with the reason "timeout" gives an
 * event without a reason.
 */
export const buildAgentTodoQuickActionResult = (input: {
  result: 'success' | 'failed'
  surface: string
  action: string
  durationMs: number
  reason?: string | null
}): TelemetryEvent =>
  agentEvent(`agent_todo_quick_action_${input.result === 'success' ? 'succeeded' : 'failed'}`, {
    surface: input.surface,
    action: input.action,
    duration_ms: rounded(input.durationMs),
    reason: input.result === 'success' ? undefined : givenCode(input.reason),
  })

// Previews of the assistant's files

type FilePreview = { type: string; retry: boolean }
/**
 * For finished previews, whether they worked or not; a started one has no duration yet.
 */
type LoadedPreview = FilePreview & { durationMs: number; urlRefreshed: boolean }

export const buildAgentFilePreviewStarted = ({ type, retry }: FilePreview): TelemetryEvent =>
  agentEvent('agent_file_preview_started', { type, retry })

/**
 * The duration goes out as given, without rounding, so the caller decides its precision.
 */
export const buildAgentFilePreviewSucceeded = (input: LoadedPreview): TelemetryEvent =>
  agentEvent('agent_file_preview_succeeded', {
    type: input.type,
    retry: input.retry,
    duration_ms: input.durationMs,
    url_refreshed: input.urlRefreshed,
  })

/**
 * Carries the same properties as a success, plus the reason and the status. A status of 0 stays in
 * the event, as buildEvent drops only undefined and empty text.
 */
export const buildAgentFilePreviewFailed = (
  input: LoadedPreview & { reason: string; status: number },
): TelemetryEvent =>
  agentEvent('agent_file_preview_failed', {
    type: input.type,
    retry: input.retry,
    duration_ms: input.durationMs,
    url_refreshed: input.urlRefreshed,
    reason: givenCode(input.reason),
    status: input.status,
  })

const MAX_EXTENSION_LENGTH = 10

/**
 * An extension is cut to its first 10 characters, so "photoshopfile" goes out as "photoshopf". An
 * empty one becomes "none", since buildEvent would leave an empty text out and the event would
 * lose the property.
 */
export const buildAgentFilePreviewUnsupported = (input: {
  type: string
  ext: string
  hasDownloadUrl: boolean
  source: string
}): TelemetryEvent =>
  agentEvent('agent_file_preview_unsupported', {
    type: input.type,
    ext: input.ext.slice(0, MAX_EXTENSION_LENGTH) || 'none',
    has_download_url: input.hasDownloadUrl,
    source: input.source,
  })

// Skills chosen with a slash

export const buildAgentSlashSkillSelected = (input: { group: string; preset: boolean }): TelemetryEvent =>
  agentEvent('agent_slash_skill_selected', { group: input.group, preset: input.preset })

/**
 * The count goes out as it is, and 0 stays in the event.
 */
export const buildAgentSlashOtherSkillsExpanded = ({ count }: { count: number }): TelemetryEvent =>
  agentEvent('agent_slash_other_skills_expanded', { count })
