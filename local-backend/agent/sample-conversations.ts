// Turns the hand-written sample conversations into records, with times relative to now.

import { scriptedText } from '../ai/scripted-text.ts'
import { SAMPLE_CONVERSATIONS, type SampleConversation } from '../sample/agent/conversations.ts'
import type { SampleData } from '../sample/sample-data.ts'
import { toProjectFile } from './delivery.ts'
import type { AgentProject, ProjectFile, StoredMessage } from './project-records.ts'

const DAY_MS = 86_400_000
const MINUTE_MS = 60_000
const SESSION_DAYS = 2

type Records<Value> = Readonly<Record<string, Value>>

/**
 * Without lifelike sample data there are no records at all. A conversation may yield several pairs
 * or none, as the lists are flattened into one record.
 */
const toRecords = <Value>(
  { isLifelike }: SampleData,
  describe: (conversation: SampleConversation) => readonly (readonly [string, Value])[],
): Records<Value> => (isLifelike ? Object.fromEntries(SAMPLE_CONVERSATIONS.flatMap(describe)) : {})

/**
 * Minutes count forward from the day: `timeOf(1, 3)` is three minutes later than exactly one day
 * ago.
 */
const timeOf = (daysAgo: number, minutes = 0): string =>
  new Date(Date.now() - daysAgo * DAY_MS + minutes * MINUTE_MS).toISOString()

/**
 * Projects and messages both take their session ids from here, which is how a project's
 * `earlierSessions` lead to stored messages. Numbers start at 1: "trip" with two earlier sessions
 * gives "trip-earlier-1" and "trip-earlier-2".
 */
const earlierIdsOf = ({ id, earlier = [] }: SampleConversation): readonly string[] =>
  earlier.map((_, index) => `${id}-earlier-${index + 1}`)

/**
 * `updatedAt` falls on the minute of the last text: with four texts it is three minutes after
 * `createdAt`. Optional fields are left out entirely when they aren't set.
 */
export const sampleProjects = (sample: SampleData): Records<AgentProject> =>
  toRecords(sample, conversation => {
    const { id, name, daysAgo, origin, isPinned, owner, sharing, said } = conversation
    const project: AgentProject = {
      id,
      type: 'vedovud_agent',
      name,
      sessionState: {},
      createdAt: timeOf(daysAgo),
      updatedAt: timeOf(daysAgo, said.length - 1),
      earlierSessions: earlierIdsOf(conversation),
      ...(origin && { origin }),
      ...(isPinned && { isPinned }),
      ...(owner && { owner }),
      ...(sharing && { sharing }),
    }
    return [[id, project]]
  })

/** Turns texts into messages that the user and the agent write by turns. The user begins. */
const messagesOf = (
  sessionId: string,
  said: readonly string[],
  { daysAgo, sumsUp }: Readonly<{ daysAgo: number; sumsUp: string | undefined }>,
): StoredMessage[] =>
  said.map((text, index) => ({
    id: `${sessionId}-${index}`,
    ...(index % 2 === 0
      ? { role: 'user', content: [{ type: 'text', text }] }
      : { role: 'assistant', content: scriptedText(text) }),
    ...(index === 0 && sumsUp && { compact_chat_session_id: sumsUp }),
    created_at: timeOf(daysAgo, index),
  }))

/** The messages of a conversation's tool call: the call and its result. */
const shownIn = ({ id, daysAgo, shows }: SampleConversation): StoredMessage[] => {
  if (!shows) return []
  const [name, answer] = shows
  // The call and its result share the minute of the agent's first answer, so their place in the
  // list, not their time, shows the order.
  const created_at = timeOf(daysAgo, 1)
  const callId = `${id}-shown`
  const call = { id: callId, type: 'function', function: { name, arguments: '{}' } } as const
  return [
    { id: `${id}-call`, role: 'assistant', content: '', tool_calls: [call], created_at },
    { id: `${id}-result`, role: 'tool', tool_call_id: callId, content: answer(id), created_at },
  ]
}

export const sampleMessages = (sample: SampleData): Records<readonly StoredMessage[]> =>
  toRecords(sample, conversation => {
    const { id, said, earlier = [], daysAgo } = conversation
    // The present session comes first, in step with the list of texts below, so one index fits
    // both.
    const ids = [id, ...earlierIdsOf(conversation)]
    return [said, ...earlier].map((texts, index) => {
      const sessionId = ids[index] ?? id
      // Each session lies two days before the one listed ahead of it: a conversation from 1 day
      // ago has earlier sessions 3 and 5 days ago. `sumsUp` names the next older session and is
      // undefined for the oldest.
      const place = { daysAgo: daysAgo + index * SESSION_DAYS, sumsUp: ids[index + 1] }
      const messages = messagesOf(sessionId, texts, place)
      // The tool call goes between the user's first text and the agent's answer, and only in the
      // present session.
      return [sessionId, index === 0 ? messages.toSpliced(1, 0, ...shownIn(conversation)) : messages] as const
    })
  })

/**
 * A conversation without files gets no record, rather than an empty list. Files carry the minute
 * of the agent's first answer.
 */
export const sampleFiles = (sample: SampleData): Records<readonly ProjectFile[]> =>
  toRecords(sample, ({ id, daysAgo, files = [] }) =>
    files.length > 0 ? [[id, files.map(file => toProjectFile(file, timeOf(daysAgo, 1)))]] : [],
  )
