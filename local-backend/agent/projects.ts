import { randomUUID } from 'node:crypto'
import { keptRecords } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'
import type { AgentProject, StoredMessage } from './project-records.ts'
import { sampleMessages, sampleProjects } from './sample-conversations.ts'

type NewProject = Pick<AgentProject, 'type' | 'name' | 'sessionState' | 'isPrepared' | 'firstQuestion'>

const projectRecords = keptRecords<AgentProject>('agent-project', sampleProjects)
const messageRecords = keptRecords<readonly StoredMessage[]>('agent-messages', sampleMessages)

/** The user's conversations and what was said in them. */
export const agentProjects = (store: UserStore) => {
  const projects = store.of(projectRecords)
  const messages = store.of(messageRecords)
  const get = (id: string): AgentProject | undefined => {
    const project = projects.get(id)
    return project?.isDeleted ? undefined : project
  }
  return {
    get,
    all: (): AgentProject[] => projects.all().filter(({ isDeleted }) => !isDeleted),

    /** Lists the projects for other devices, including deleted ones. The latest change comes first. */
    list: (): AgentProject[] =>
      projects
        .all()
        .filter(({ isPrepared }) => !isPrepared)
        .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt) || one.id.localeCompare(other.id)),

    create(details: NewProject): AgentProject {
      const now = new Date().toISOString()
      const project = { id: randomUUID(), ...details, createdAt: now, updatedAt: now }
      projects.set(project.id, project)
      return project
    },

    /** Changes a project without moving it up in the list. Does nothing when it was deleted meanwhile. */
    change(
      id: string,
      changes: Partial<Pick<AgentProject, 'name' | 'sharing' | 'isPrepared' | 'isPinned' | 'firstQuestion'>>,
    ): void {
      const project = get(id)
      if (project) projects.set(id, { ...project, ...changes })
    },

    /** Returns whether there was a project to delete. */
    delete(id: string): boolean {
      const project = get(id)
      if (!project) return false
      for (const session of [id, ...(project.earlierSessions ?? [])]) messages.delete(session)
      if (project.isPrepared) return projects.delete(id)
      const { type, createdAt } = project
      const updatedAt = new Date().toISOString()
      projects.set(id, { id, type, name: '', sessionState: {}, createdAt, updatedAt, isDeleted: true })
      return true
    },

    /**
     * Returns the messages of a project's present chat session, or of an earlier session by that one's id.
     */
    messagesOf: (id: string): readonly StoredMessage[] => messages.get(id) ?? [],

    /**
     * Adds a message in front of those in `laterIds`. Does nothing when the project was deleted meanwhile.
     */
    addMessage(id: string, message: StoredMessage, laterIds: ReadonlySet<string> = new Set()): void {
      const project = get(id)
      if (!project) return
      const before = messages.get(id) ?? []
      const next = before.findIndex(other => laterIds.has(other.id))
      messages.set(id, before.toSpliced(next < 0 ? before.length : next, 0, message))
      projects.set(id, { ...project, updatedAt: message.created_at })
    },
  }
}
