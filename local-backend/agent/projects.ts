import { randomUUID } from 'node:crypto'
import { keptRecords } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'

/** A tool call as the agent's messages carry it; `arguments` is JSON. */
export type WireToolCall = Readonly<{
  id: string
  type: 'function'
  function: Readonly<{ name: string; arguments: string }>
}>

/** One message as the history of a conversation gives it. */
export type StoredMessage = Readonly<{
  id: string
  role: 'user' | 'assistant' | 'tool'
  content: unknown
  tool_calls?: readonly WireToolCall[]
  tool_call_id?: string
  message_type?: string
  session_state?: Readonly<Record<string, unknown>>
  created_at: string
}>

/** A conversation with the agent. */
export type AgentProject = Readonly<{
  id: string
  type: string
  name: string
  sessionState: Readonly<Record<string, unknown>>
  createdAt: string
  updatedAt: string
}>

const projectRecords = keptRecords<AgentProject>('agent-project')
const messageRecords = keptRecords<readonly StoredMessage[]>('agent-messages')

/** The user's conversations and what was said in them. */
export const agentProjects = (store: UserStore) => {
  const projects = store.of(projectRecords)
  const messages = store.of(messageRecords)
  return {
    get: projects.get,
    all: projects.all,

    create({ type, name, sessionState }: Pick<AgentProject, 'type' | 'name' | 'sessionState'>): AgentProject {
      const now = new Date().toISOString()
      const project = { id: randomUUID(), type, name, sessionState, createdAt: now, updatedAt: now }
      projects.set(project.id, project)
      return project
    },

    /** Whether there was one. */
    delete(id: string): boolean {
      messages.delete(id)
      return projects.delete(id)
    },

    messagesOf: (id: string): readonly StoredMessage[] => messages.get(id) ?? [],

    /** Nothing for a project that was deleted meanwhile. */
    addMessage(id: string, message: StoredMessage): void {
      const project = projects.get(id)
      if (!project) return
      messages.set(id, [...(messages.get(id) ?? []), message])
      projects.set(id, { ...project, updatedAt: message.created_at })
    },
  }
}
