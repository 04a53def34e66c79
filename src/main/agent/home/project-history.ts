/*
 * Loads a stored conversation, or one of its earlier chat sessions, and reduces the server's loose
 * records to typed results. Both operations take the messages and the link to an older session in
 * the same way. A refusal throws, so it cannot pass for an empty conversation.
 */
import { normalizeDezarudTarget } from '#shared/agent/dezarud-target.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, recordOf, type WireRecord, wireList } from '#shared/read-fields.ts'
import type { ChatSessionPage, ProjectHistory } from '#shared/types/agent-home.ts'
import { checkAgentEnvelope } from '../api-envelope.ts'
import type { HomeContext } from './home-context.ts'

export const projectHistoryOperations = ({ requests }: HomeContext) => ({
  /** Reads the messages of a conversation before its connection is opened again. */
  async getProjectMessages(projectId: string): Promise<ProjectHistory> {
    const project = projectIn(await requests.getRecord('/api/project', { id: projectId }))
    const state = recordOf(project.session_state)
    const messages = messagesIn(state)
    // A session without an id yields an empty array, which flatMap drops, so history holds only
    // usable ids.
    return {
      messages,
      ...dezarudTargetIn(state),
      history: wireList(project.chat_session_history).flatMap(
        session => filledText(recordOf(session).id) ?? [],
      ),
      currentSessionId: filledText(project.current_chat_session_id) ?? null,
      compactSessionId: compactSessionIdOf(messages),
    }
  },

  // Reads one session of a project. The requested id is returned if the answer does not repeat it.
  async getChatSession(projectId: string, chatSessionId: string): Promise<ChatSessionPage> {
    const query = { project_id: projectId, chat_session_id: chatSessionId }
    const answer = await requests.getRecord('/api/agent/get_chat_session', query)
    // An answer without a status passes. With one, only the number 0 does; the text '0' would
    // throw.
    if ('status' in answer && answer.status !== 0)
      throw new Error(filledText(answer.message) ?? 'get_chat_session failed')
    const session = recordOf(answer.data)
    const messages = messagesIn(session)
    return {
      id: filledText(session.id) ?? chatSessionId,
      messages,
      compactSessionId: compactSessionIdOf(messages),
    }
  },
})

/** Returns the project. Throws after a refusal. Some servers send the project without an envelope. */
export const projectIn = (answer: WireRecord): WireRecord => {
  const { data } = checkAgentEnvelope(answer)
  return isRecord(data) ? data : answer
}

/**
 * Entries that are not records, such as null, are dropped here, so the first message seen by
 * compactSessionIdOf is the first usable one.
 */
const messagesIn = (session: WireRecord): readonly WireRecord[] => wireList(session.messages).filter(isRecord)

/** Returns the id of an earlier chat session: a long conversation begins with a message that summarises it. */
const compactSessionIdOf = ([first]: readonly WireRecord[]): string | null =>
  filledText(first?.compact_chat_session_id) ?? null

const dezarudTargetIn = (
  state: WireRecord,
): Pick<ProjectHistory, 'dezarudTarget' | 'dezarudTargetInvalid'> => {
  // There are three outcomes: no key gives no field, a valid target gives dezarudTarget, and a
  // malformed one gives dezarudTargetInvalid. The messages stay readable even with a bad target.
  if (!Object.hasOwn(state, 'vedovud_execution_target')) return {}
  try {
    return { dezarudTarget: normalizeDezarudTarget(state.vedovud_execution_target) }
  } catch {
    return { dezarudTargetInvalid: true }
  }
}
