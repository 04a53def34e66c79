// Sends requests about projects. A project is the backend's record of one conversation.

import { askBackend, type BackendAccess } from '#main/session/backend-request.ts'
import { isRecord, recordOf } from '#shared/outside-values.ts'
import { filledText, type WireRecord } from '#shared/read-fields.ts'
import type { AgentRating, SubagentRequest } from '#shared/types/agent-requests.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import { checkAgentEnvelope } from '../api-envelope.ts'

const PROJECT_TYPE = 'vedovud_agent'

export type NewProject = Readonly<{
  title: string
  sessionState: WireRecord | undefined
  dezarudTarget: DezarudTarget | undefined
  useModel: string | undefined
}>

/** Returns the id of the new project. */
export const createProject = async (backend: BackendAccess, project: NewProject): Promise<string> => {
  const { title, sessionState, dezarudTarget, useModel } = project
  // The order inside session_state matters: messages and use_model follow the caller's
  // sessionState, so they replace fields of the same name there. An absent target or model adds no
  // field at all.
  const { data } = await askBackend(backend, '/api/project/create', {
    type: PROJECT_TYPE,
    name: title,
    description: '',
    run_in_background: false,
    session_state: {
      ...sessionState,
      ...(dezarudTarget && { vedovud_execution_target: dezarudTarget }),
      messages: [],
      ...(useModel && { use_model: useModel }),
    },
  })
  const envelope = checkAgentEnvelope(data)
  // The id may be inside data or beside it, and data is searched first.
  const id = projectIdIn(recordOf(envelope.data)) ?? projectIdIn(envelope)
  if (!id) throw new Error('create project response missing project id')
  return id
}

/**
 * Takes the first filled text of id, project_id and project.id, so { project: { id: 'p' } } gives
 * 'p'.
 */
const projectIdIn = (record: WireRecord): string | undefined =>
  filledText(record.id) ?? filledText(record.project_id) ?? filledText(recordOf(record.project).id)

export const submitRating = async (
  backend: BackendAccess,
  rating: AgentRating,
  userId: string | undefined,
): Promise<void> => {
  // Without a project type the rating counts for an agent project. The user_id field is left out
  // when no user is known.
  const client = await askBackend(backend, '/api/submit_agent_result_rating', {
    message_id: rating.messageId,
    project_id: rating.projectId,
    project_type: rating.projectType ?? PROJECT_TYPE,
    rating: rating.rating,
    comment: rating.comment ?? '',
    reason: rating.reason ?? '',
    ...(userId && { user_id: userId }),
  })
  // The HTTP status is checked before the envelope, so that a 500 is reported as such.
  if (!client.ok) throw new Error(`submit rating failed http status:${client.status}`)
  // A refusal can also come inside an answer whose HTTP status is fine, and this call throws for
  // it.
  checkAgentEnvelope(client.data)
}

/** Returns false when the task had already ended. */
export const abortSubagent = async (
  backend: BackendAccess,
  { projectId, callId }: SubagentRequest,
): Promise<boolean> => {
  const query = new URLSearchParams({ project_id: projectId, call_id: callId })
  const client = await askBackend(backend, `/api/agent/ask_abort_subagent?${query}`)
  if (!client.ok) throw new Error(`abort subagent failed http status:${client.status}`)
  const { qev, aborted } = checkAgentEnvelope(client.data)
  // If qev is a record, its own field decides, even when it is missing: { qev: {}, aborted: true }
  // gives false. Without qev the outer field counts. The comparison with true turns a missing
  // value into false.
  return (isRecord(qev) ? qev.aborted : aborted) === true
}
