/*
 * Reads and changes the assistant's language through one backend path. Both functions hand the
 * answer to `parseAnswer`, which returns a state or throws an error that names the operation.
 * Nothing is caught or cached here, so callers have to handle the rejection.
 */
import { redactText } from '#main/foundation/http/redact-url.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isRecord, textOf } from '#shared/outside-values.ts'
import type { AgentLanguageState } from '#shared/types/session.ts'
import { askBackend, type BackendAccess } from '../backend-request.ts'
import { extractJsonBody } from '../json-answer.ts'

const PATH = '/api/user/agent-language'
const log = getLogger('main')

export const readAgentLanguage = async (backend: BackendAccess): Promise<AgentLanguageState> =>
  parseAnswer('get', await askBackend(backend, PATH))

/** Returns the language that is in use afterwards, which can be another one. */
export const storeAgentLanguage = async (
  backend: BackendAccess,
  language: string,
): Promise<AgentLanguageState> => {
  const state = parseAnswer('set', await askBackend(backend, PATH, { agent_language: language }))
  const { agentLanguage, source = 'none' } = state
  log.info('[UserInfo] Agent language set', { requested: language, effective: agentLanguage, source })
  return state
}

const parseAnswer = (
  operation: 'get' | 'set',
  client: Awaited<ReturnType<typeof askBackend>>,
): AgentLanguageState => {
  // Both errors below quote the body, so it passes through `redactText` before either can be
  // built.
  const excerpt = redactText(client.dataAsText, 200)
  if (!client.ok) throw new Error(`Agent language ${operation} HTTP ${client.status}: ${excerpt}`)
  // A body without readable JSON leaves `status` undefined, which fails the check below instead of
  // crashing the destructuring.
  const { status, data } = extractJsonBody(client) ?? {}
  const answer = isRecord(data) ? data : {}
  const agentLanguage = textOf(answer.agent_language)
  // An HTTP success is not enough: the body must report 0 or 'success' and name a language. An
  // empty language is a failure too.
  if ((status !== 0 && status !== 'success') || !agentLanguage)
    throw new Error(`Agent language ${operation} failed status:${status} body:${excerpt}`)
  const source = textOf(answer.source)
  const storedAgentLanguage = textOf(answer.stored_agent_language)
  // Empty values are left out rather than returned as empty texts, which is why the log in
  // `storeAgentLanguage` needs its default 'none'.
  return { agentLanguage, ...(source && { source }), ...(storedAgentLanguage && { storedAgentLanguage }) }
}
