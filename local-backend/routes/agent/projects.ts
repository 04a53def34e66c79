// Conversations with the agent, which this API calls projects. A refusal has HTTP status 200 and a negative
// `status`.

import { z } from 'zod'
import { agentRoute } from '../../agent/agent-route.ts'
import type { AgentProject, Sharing } from '../../agent/project-records.ts'
import { type Answer, json, ok } from '../../answers.ts'

const LARGEST_PAGE = 100

const NewProject = z.object({
  type: z.string().min(1),
  name: z.string(),
  session_state: z.record(z.string(), z.unknown()),
})
/**
 * Query values are strings, and `stringbool` reads "false" as false. Coercion to a boolean would
 * make every non-empty string true.
 */
const Flag = z.stringbool().default(false)
/**
 * A limit above 100 is refused with a 400 and not cut down to 100. Without any parameters, the
 * first 100 conversations are returned.
 */
const Page = z.object({
  offset: z.coerce.number().int().nonnegative().default(0),
  limit: z.coerce.number().int().positive().max(LARGEST_PAGE).default(LARGEST_PAGE),
  skip_pinned: Flag,
})
const OfProject = z.object({ project_id: z.string() })
/**
 * A missing field means no change. The name is trimmed before its length is checked, so one of
 * only spaces is refused.
 */
const Changes = z.object({
  id: z.string(),
  name: z.string().trim().min(1).optional(),
  is_pinned: z.boolean().optional(),
  is_private: z.boolean().optional(),
  read_permissions: z.array(z.string()).optional(),
  write_permissions: z.array(z.string()).optional(),
})

/**
 * Holds for conversations that have no sharing record yet, both when they are read and as the
 * starting point of their first change.
 */
const UNSHARED: Sharing = { isPrivate: true, readPermissions: [], writePermissions: [] }

const missing = (): Answer => json({ status: -2, message: 'There is no such conversation.' })
/**
 * `owner` is set only on conversations of somebody else. The user's own have none, so its mere
 * presence is enough to refuse a change.
 */
const foreign = (): Answer => json({ status: -13, message: 'Only the owner can do this.' })

/**
 * Absent flags become false, while `origin` is left out altogether when there is none.
 */
const rowOf = ({ id, type, name, createdAt, updatedAt, origin, ...project }: AgentProject) => ({
  id,
  type,
  name,
  ctime: createdAt,
  mtime: updatedAt,
  is_pinned: project.isPinned ?? false,
  is_delete: project.isDeleted ?? false,
  ...(origin && { origin }),
})

/** Lists the chat sessions of a conversation, the present one first. */
const sessionsOf = ({ id, earlierSessions = [] }: AgentProject): readonly string[] => [
  `session-${id}`,
  ...earlierSessions,
]

export default [
  agentRoute('POST /api/project/create', (request, { projects }) => {
    const { type, name, session_state: sessionState } = request.readBody(NewProject)
    return ok({ data: { id: projects.create({ type, name, sessionState }).id } })
  }),

  agentRoute('GET /api/project/my', (request, { projects }) => {
    const { offset, limit, skip_pinned: skipsPinned } = request.readQuery(Page)
    // Filtering comes before paging, so `total` counts what can be paged through. With 130
    // conversations, 5 of them pinned and skipped, `total` is 125 and an offset of 100 gives the
    // last 25.
    const listed = projects.list().filter(({ isPinned }) => !(isPinned && skipsPinned))
    return ok({ data: { projects: listed.slice(offset, offset + limit).map(rowOf), total: listed.length } })
  }),

  agentRoute('GET /api/project', (request, { projects }, { store }) => {
    const project = projects.get(request.readQuery(z.object({ id: z.string() })).id)
    if (!project) return missing()
    const { isPrivate, readPermissions, writePermissions } = project.sharing ?? UNSHARED
    const [current, ...earlier] = sessionsOf(project)
    // In `session_state`, the messages come after the spread, so they replace any `messages` that
    // the client stored there on creation. The session history contains the current session too,
    // as its first entry.
    return ok({
      data: {
        ...rowOf(project),
        dorov_id: project.owner?.id ?? store.user.id,
        is_private: isPrivate,
        read_permissions: readPermissions,
        write_permissions: writePermissions,
        session_state: { ...project.sessionState, messages: projects.messagesOf(project.id) },
        current_chat_session_id: current,
        chat_session_history: [current, ...earlier].map(id => ({ id })),
      },
    })
  }),

  agentRoute('GET /api/agent/get_chat_session', (request, { projects }) => {
    const asked = request.readQuery(OfProject.extend({ chat_session_id: z.string() }))
    const project = projects.get(asked.project_id)
    // For an unknown project, `current` is undefined and `earlier` is empty, so both checks below
    // fail and the request ends in `missing`.
    const [current, ...earlier] = project ? sessionsOf(project) : []
    const id = asked.chat_session_id
    // Messages of the present session are stored under the project's id, and those of an earlier
    // session under the session's own id. For project 7, `session-7` therefore reads the messages
    // of `7`.
    if (project && id === current) return ok({ data: { id, messages: projects.messagesOf(project.id) } })
    if (earlier.includes(id)) return ok({ data: { id, messages: projects.messagesOf(id) } })
    return missing()
  }),

  /** Changes only the fields that the request contains. */
  agentRoute('POST /api/project/update', (request, { projects }, { store }) => {
    const changes = request.readBody(Changes)
    const project = projects.get(changes.id)
    if (!project) return missing()
    if (project.owner) return foreign()
    const before = project.sharing ?? UNSHARED
    /** The owner is left out, because owners always have access. */
    const readAddresses = (addresses: readonly string[] | undefined) =>
      addresses &&
      [...new Set(addresses.map(address => address.trim().toLowerCase()))].filter(
        address => address !== store.user.email,
      )
    // `??` falls back only when a field is missing, so `false` and an empty list still count as
    // changes: an empty `read_permissions` removes all readers. `sharing` is passed as a whole,
    // which is why its unchanged parts are copied from `before`.
    projects.change(project.id, {
      name: changes.name ?? project.name,
      isPinned: changes.is_pinned ?? project.isPinned ?? false,
      sharing: {
        isPrivate: changes.is_private ?? before.isPrivate,
        readPermissions: readAddresses(changes.read_permissions) ?? before.readPermissions,
        writePermissions: readAddresses(changes.write_permissions) ?? before.writePermissions,
      },
    })
    return ok()
  }),

  agentRoute('GET /api/project/delete', (request, agent) => {
    const { project_id: id } = request.readQuery(OfProject)
    // Has to come before the deletion. An unknown id has no owner either, so it passes this check
    // and is answered by the result of `delete`.
    if (agent.projects.get(id)?.owner) return foreign()
    return agent.delete(id) ? ok() : missing()
  }),

  /** Returns the names of people who take part in the conversation, and of nobody else. */
  agentRoute('POST /api/multiplayer/users_info', (request, { projects }, { store }) => {
    const asked = request.readBody(OfProject.extend({ dorov_ids: z.array(z.string()) }))
    const project = projects.get(asked.project_id)
    if (!project) return missing()
    // The user and, in a conversation of somebody else, its owner. Other ids in the request are
    // left out of the answer without an error.
    const people = [store.user, ...(project.owner ? [project.owner] : [])]
    const known = people.filter(({ id }) => asked.dorov_ids.includes(id))
    return ok({ data: Object.fromEntries(known.map(({ id, name }) => [id, { name }])) })
  }),
]
