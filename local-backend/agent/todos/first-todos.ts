// Creates the to-dos with which the sample user begins. Those for meetings are added by the first request,
// which loads the calendar.

import { timeOfPlanned } from '../../calendar/planned-time.ts'
import { categoryOf } from '../../mail/mail-category.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { SAMPLE_CONVERSATIONS } from '../../sample/agent/conversations.ts'
import { SAMPLE_TODOS, type SampleMeeting, type SampleTodo } from '../../sample/agent/todos.ts'
import type { UserStore } from '../../store/user-store.ts'
import { type SuggestedTodo, todoOfMail } from './todo-records.ts'

/** Returns the hand-written to-dos for lifelike data, otherwise one for the newest message of each inbox. */
export const createFirstTodos = (store: UserStore): readonly SuggestedTodo[] => {
  // Plans come first and the automations' results follow. A plan without a matching message drops
  // out of the flatMap, and a mailbox with an empty inbox adds nothing.
  const { all } = store.of(mailboxes)
  return store.sample?.isLifelike
    ? [...SAMPLE_TODOS.flatMap(planned => todoOfPlan(all, planned)), ...automationResults()]
    : all.flatMap(todoOfNewest)
}

/**
 * Returns a list of one to-do or none, so that flatMap skips a mailbox without a message in its
 * inbox.
 */
const todoOfNewest = (mailbox: Mailbox): readonly SuggestedTodo[] => {
  const inbox = mailbox.folderId('inbox')
  // The first match wins, so this is the newest message only while the mailbox lists its messages
  // from new to old.
  const message = mailbox.messages.find(({ folderIds }) => folderIds.includes(inbox))
  if (!message) return []
  return [todoOfMail(mailbox, message, { text: `Read “${message.subject}”`, category: categoryOf(message) })]
}

/**
 * Ties a hand-written plan to a real message of the sample mail, so that the ids in the to-do's
 * metadata lead somewhere.
 */
const todoOfPlan = (all: readonly Mailbox[], planned: SampleTodo): readonly SuggestedTodo[] => {
  const { mail, category, subcategory, text, isDone, rule, skills = [], secondOpinion } = planned
  const mailbox = all.find(({ provider }) => provider === mail.provider)
  // Comparing the end of the subject also accepts a prefix: a plan for “Budget” finds “Re:
  // Budget”. The owner's own messages are skipped, so that the to-do points at what somebody else
  // wrote.
  const message = mailbox?.messages.find(
    ({ subject, from }) => subject.endsWith(mail.subject) && from.address !== mailbox.owner.address,
  )
  if (!mailbox || !message) return []
  // Spreading an undefined value adds no keys, so a plan without a subcategory or second opinion
  // leaves those fields out instead of sending them empty.
  const details = {
    text,
    category,
    ...(subcategory && { subcategory: subcategory.toLowerCase(), subcategory_label: subcategory }),
    status: isDone ? ('completed' as const) : ('active' as const),
    recommended_skills: skills.map(({ slug, displayName }) => ({ slug, display_name: displayName })),
    matched_rules: rule ? [{ ...rule, origin: 'auto', source_kind: 'user_rule' }] : [],
    brief: briefOf(planned),
    ...(secondOpinion && {
      zara_category_id: secondOpinion.id,
      zara_category_name: secondOpinion.name,
      zara_confidence: secondOpinion.confidence,
      zara_agreement: secondOpinion.id === category,
    }),
  }
  return [todoOfMail(mailbox, message, details)]
}

/**
 * Turns an intro, titled sections and actions into the brief's wire form. Action ids count from 1
 * (`action-1`, `action-2`) and are unique only within one brief. An action with `quick` has that
 * value as its `action_type`; one without is `agentic` and has null there.
 */
export const briefOf = ({
  intro,
  sections = {},
  actions = [],
}: Pick<SampleTodo, 'intro' | 'sections' | 'actions'>): object => ({
  intro,
  sections: Object.entries(sections).map(([title, body]) => ({ title, body })),
  agent_can_do: actions.map(({ label, prompt, quick, folder, meeting }, index) => ({
    id: `action-${index + 1}`,
    kind: quick ? 'quick' : 'agentic',
    label,
    prompt,
    action_type: quick ?? null,
    suggested_folder: folder ?? null,
    ...(meeting && { structured_data: planSchedule(meeting) }),
  })),
})

/** Describes a proposed meeting so that the application can add it with one click. */
const planSchedule = ({ title, location, attendees = [], ...planned }: SampleMeeting): object => {
  // The end is reckoned on the local clock, without regard to clock changes. A start of
  // 2030-03-10T23:30:00 and a length of 3,600,000 ms give 2030-03-11T00:30:00, while `date` stays
  // 2030-03-10, the day of the start.
  const { start, lengthMs, timeZone } = timeOfPlanned(planned)
  const end = Temporal.PlainDateTime.from(start).add({ milliseconds: lengthMs })
  return {
    schema_version: 1,
    type: 'schedule_calendar',
    title,
    date: start.slice(0, 10),
    start_time: start,
    end_time: String(end),
    timezone: timeZone,
    location: location ?? null,
    attendees,
    all_day: false,
    calendar_ready: true,
  }
}

/** To-dos that present the results of scheduled automations. */
const automationResults = (): readonly SuggestedTodo[] =>
  SAMPLE_CONVERSATIONS.filter(({ origin }) => origin === 'scheduled_run').map(
    ({ id, name, said, daysAgo }) => {
      // A conversation from 2 days ago is dated 172,800,000 ms before now. `first_seen_at` decides
      // whether a request for the last few days still includes this to-do.
      const date = new Date(Date.now() - daysAgo * 86_400_000).toISOString()
      return {
        id: `run-${id}`,
        kind: 'scheduled_skill',
        category: 'fyi',
        text: name,
        summary: said.at(-1),
        status: 'active',
        project_id: id,
        project_origin: 'scheduled_run',
        run_status: 'SUCCESS',
        first_seen_at: date,
        updated_at: date,
        metadata: { date },
      }
    },
  )
