// Converts the server's answer into to-dos. Never fails: a damaged to-do is left out, and a damaged field counts as
// missing.

import { wireTime } from '#main/foundation/absolute-time.ts'
import { commonZoneName } from '#main/foundation/zone-names.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  omitUndefined,
  recordOf,
  recordsIn,
  type WireRecord,
  wireBoolean,
  wireList,
  wordOf,
} from '#shared/read-fields.ts'
import type {
  AgentTodo,
  TodoAgentAction,
  TodoBrief,
  TodoCategory,
  TodoMatchedRule,
  TodoMeta,
  TodoRecommendedSkill,
  TodoScheduleData,
  TodoSnapshot,
  TodoTaxonomy,
} from '#shared/types/agent-todo.ts'
import type { SecondOpinion } from '#shared/types/email-brain.ts'

const RECOMMENDED_SKILLS_CAP = 2
/** More than any real answer contains. */
const MATCHED_RULES_CAP = 50
/**
 * Compared strictly, so the text '1' from the server does not match.
 */
const SCHEDULE_SCHEMA = 1

type Answer = Readonly<{
  /** True for the answer to a wait, which may contain no news. */
  isWait: boolean
  /**
   * Not read from the answer: the caller passes the categories it has, and they go into the
   * snapshot unchanged.
   */
  taxonomy: TodoTaxonomy | null
  /** The size of the answer as it was received. */
  bodySize?: number
}>

export const normalizeTodos = (
  answer: WireRecord,
  { isWait, taxonomy, bodySize = -1 }: Answer,
): TodoSnapshot => {
  const todos = recordsIn(answer.todos).flatMap(todo => todoOf(todo) ?? [])
  const snapshotVersion = text(answer.snapshot_version)
  return {
    todos,
    snapshotVersion,
    todoCount: finiteNumber(answer.todo_count) ?? todos.length,
    source: text(answer.source, todos.length > 0 ? 'llm' : 'empty'),
    changed: !isWait || answer.changed === true,
    taxonomy,
    ...(snapshotVersion === '' && { bodySize }),
  }
}

/** Undefined when the answer contains no categories, so that the caller keeps the old ones. */
export const normalizeTaxonomy = (answer: WireRecord): TodoTaxonomy | undefined => {
  // Only a missing or malformed list is refused. An empty one passes and gives a taxonomy with no
  // categories.
  if (!Array.isArray(answer.categories)) return undefined
  const categories: TodoCategory[] = []
  for (const category of recordsIn(answer.categories)) {
    const id = text(category.id).toLowerCase()
    if (id)
      categories.push({
        id,
        name: text(category.name).trim(),
        description: text(category.description),
        collapseView: category.collapse_view === true,
        order: categories.length,
      })
  }
  return { categories, isDefault: answer.is_default !== false }
}

const todoOf = (todo: WireRecord): AgentTodo | undefined => {
  const id = filledText(todo.id)
  // Status changes, lookups and reopening all find a to-do by its id, so one without an id would
  // be of no use.
  if (!id) return undefined
  // Missing fields take one of three forms: a default text, null, or, in the second opinion and in
  // `meta`, no key at all. Most times go through `wireTime`, but `lastUserActionAt` and
  // `processedThreadTs` stay as the server wrote them.
  return {
    id,
    kind: text(todo.kind, 'mail'),
    category: text(todo.category).toLowerCase(),
    categoryLabel: textOrNull(todo.category_label),
    categoryOrder: finiteNumber(todo.category_order) ?? null,
    subcategory: textOrNull(todo.subcategory),
    subcategoryLabel: textOrNull(todo.subcategory_label),
    text: text(todo.text),
    summary: textOrNull(todo.summary),
    agentPrompt: textOrNull(todo.agent_prompt),
    status: text(todo.status, 'active'),
    staleReason: textOrNull(todo.stale_reason),
    updatedAt: wireTime(todo.updated_at) ?? null,
    firstSeenAt: wireTime(todo.first_seen_at) ?? null,
    lastUserActionAt: textOrNull(todo.last_user_action_at),
    processedThreadTs: textOrNull(todo.processed_thread_ts),
    recommendedSkills: recommendedSkillsOf(todo.recommended_skills),
    matchedRules: matchedRulesOf(todo.matched_rules),
    flagReason: textOrNull(todo.flag_reason),
    brief: briefOf(todo.brief),
    projectId: textOrNull(todo.project_id),
    projectOrigin: textOrNull(todo.project_origin),
    runStatus: textOrNull(todo.run_status),
    startTime: wireTime(todo.start_time) ?? null,
    endTime: wireTime(todo.end_time) ?? null,
    isAllDay: todo.is_all_day === true,
    organizer: textOrNull(todo.organizer),
    ...secondOpinionOf(todo),
    meta: metaOf(recordOf(todo.metadata)),
  }
}

/**
 * The result is spread into the to-do, so a value that cannot be read leaves no key behind.
 */
const secondOpinionOf = (todo: WireRecord): SecondOpinion =>
  omitUndefined({
    zaraCategoryId: filledText(todo.zara_category_id),
    zaraCategoryName: filledText(todo.zara_category_name),
    zaraConfidence: finiteNumber(todo.zara_confidence),
    zaraAgreement: wireBoolean(todo.zara_agreement),
  })

/**
 * `messageId` and `emailId` are the two fields that `rekeyTodoAnchors` replaces when IMAP messages
 * move. It treats a missing one as no match.
 */
const metaOf = (meta: WireRecord): TodoMeta =>
  omitUndefined({
    from: filledText(meta.from),
    subject: filledText(meta.subject),
    date: wireTime(meta.date),
    due: filledText(meta.due),
    snippet: filledText(meta.snippet),
    messageId: filledText(meta.message_id),
    threadId: filledText(meta.thread_id),
    accountEmail: filledText(meta.account_email),
    platform: filledText(meta.platform),
    emailId: filledText(meta.email_id),
    eventId: filledText(meta.event_id),
    meetingUrl: filledText(meta.meeting_url),
    location: filledText(meta.location),
  })

const recommendedSkillsOf = (skills: unknown): readonly TodoRecommendedSkill[] =>
  recordsIn(skills)
    .flatMap(skill => {
      const slug = filledText(skill.slug)
      const displayName = filledText(skill.display_name)
      // Incomplete skills go before the cut to the limit, so that they do not displace usable ones
      // further down the list.
      if (!slug || !displayName) return []
      const confidence = finiteNumber(skill.confidence) ?? null
      return { slug, displayName, confidence, sourceKind: text(skill.source_kind, 'self') }
    })
    .slice(0, RECOMMENDED_SKILLS_CAP)

/** Keeps the server's order. The code that shows the rules decides which ones. */
const matchedRulesOf = (rules: unknown): readonly TodoMatchedRule[] =>
  recordsIn(rules)
    .flatMap(rule => {
      const slug = filledText(rule.slug)
      const name = filledText(rule.name) ?? filledText(rule.display_name)
      if (!slug || !name) return []
      // An unknown word gives undefined, and spreading that adds no key. The rule itself is kept.
      const sourceKind = wordOf(['self', 'official', 'user_rule'], rule.source_kind)
      return { slug, name, origin: text(rule.origin, 'suggested'), ...(sourceKind && { sourceKind }) }
    })
    .slice(0, MATCHED_RULES_CAP)

const briefOf = (brief: unknown): TodoBrief | null => {
  if (!isRecord(brief)) return null
  const intro = text(brief.intro)
  const sections = recordsIn(brief.sections).flatMap(section => {
    const body = filledText(section.body)
    // A title alone makes no section, but a body without a title does, with an empty title.
    return body ? { title: text(section.title), body } : []
  })
  const agentCanDo = recordsIn(brief.agent_can_do).flatMap(action => actionOf(action) ?? [])
  // Judged after the incomplete sections and actions have been dropped, so a brief made up only of
  // those becomes null as well.
  const isEmpty = !intro && sections.length === 0 && agentCanDo.length === 0
  return isEmpty ? null : { intro, sections, agentCanDo }
}

const actionOf = (action: WireRecord): TodoAgentAction | undefined => {
  const label = filledText(action.label)
  const prompt = filledText(action.prompt)
  // The prompt is required even when there is structured data, because it has to serve whenever
  // `scheduleDataOf` returns null.
  if (!label || !prompt) return undefined
  // Only label and prompt are certain to be filled: the id can be empty, so it cannot serve as a
  // unique key. The suggested times stay plain text, while the zone is converted. `extractedData`
  // is passed on with no check of its fields.
  return {
    id: text(action.id),
    kind: text(action.kind, 'agentic'),
    label,
    prompt,
    actionType: textOrNull(action.action_type),
    suggestedFolder: textOrNull(action.suggested_folder),
    suggestedTitle: textOrNull(action.suggested_title),
    suggestedLocation: textOrNull(action.suggested_location),
    suggestedStartTime: textOrNull(action.suggested_start_time),
    suggestedEndTime: textOrNull(action.suggested_end_time),
    suggestedTimezone: timeZoneOrNull(action.suggested_timezone),
    structuredData: scheduleDataOf(recordOf(action.structured_data)),
    extractedData: isRecord(action.extracted_data) ? action.extracted_data : null,
  }
}

/** Null for every form that this version does not know. The action's prompt is used instead. */
const scheduleDataOf = (data: WireRecord): TodoScheduleData | null => {
  // An action without structured data ends here too, as its empty record has no schema version.
  if (data.schema_version !== SCHEDULE_SCHEMA || data.type !== 'schedule_calendar') return null
  // Past the check above nothing is required: a missing title or date becomes null, and a flag
  // that is not exactly true becomes false. Start and end are not converted to UTC; they keep the
  // server's wording beside the separate zone.
  return {
    schemaVersion: SCHEDULE_SCHEMA,
    type: 'schedule_calendar',
    title: textOrNull(data.title),
    date: textOrNull(data.date),
    startTime: textOrNull(data.start_time),
    endTime: textOrNull(data.end_time),
    timezone: timeZoneOrNull(data.timezone),
    location: textOrNull(data.location),
    description: textOrNull(data.description),
    attendees: wireList(data.attendees).flatMap(attendee => filledText(attendee) ?? []),
    allDay: data.all_day === true,
    calendarReady: data.calendar_ready === true,
  }
}

/**
 * The fallback also replaces an empty text, not just a missing one: a `kind` of '' becomes 'mail'.
 * A number is not turned into text.
 */
const text = (value: unknown, fallback = ''): string => filledText(value) ?? fallback

const textOrNull = (value: unknown): string | null => filledText(value) ?? null

/** Also reads names such as "GMT+8" and Outlook's "Pacific Standard Time", which the assistant writes too. */
const timeZoneOrNull = (value: unknown): string | null => commonZoneName(text(value).trim()) || null
