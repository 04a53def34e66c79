// Reads and changes who may open a conversation.

import { redactText } from '#main/foundation/http/redact-url.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, recordOf, wireList, wireText } from '#shared/read-fields.ts'
import type { AgentHomeIdentity, ProjectShareState, ProjectSharing } from '#shared/types/agent-home.ts'
import type { LogFacts } from '#shared/types/log.ts'
import type { HomeContext } from './home-context.ts'
import { identityOperations } from './identity.ts'
import { projectIn } from './project-history.ts'

/** The values with which different servers report a success. */
const SUCCESS: readonly unknown[] = [undefined, null, 0, '0', 'success']

const log = taggedLog('[AgentHome]')

/**
 * Needs only the requests, which it also hands to the identity operations to learn who is asking.
 */
export const projectSharingOperations = ({ requests }: Pick<HomeContext, 'requests'>) => {
  const { getIdentity } = identityOperations({ requests })

  // Turns a failed identity request into undefined, because the sharing settings are still worth
  // showing without knowing the current user.
  const findIdentity = async (): Promise<AgentHomeIdentity | undefined> => {
    try {
      return await getIdentity()
    } catch (error) {
      log.warn('share-state identity fetch failed', { err: error })
      return undefined
    }
  }

  // Looks up one name through an endpoint that takes a list of ids. The users may sit under data
  // or at the top level, keyed by id. A failure or an empty name gives null.
  const findOwnerName = async (projectId: string, ownerId: string): Promise<string | null> => {
    try {
      const body = { project_id: projectId, dorov_ids: [ownerId] }
      const answer = await requests.post('/api/multiplayer/users_info', body)
      const users = isRecord(answer.data) ? answer.data : answer
      return filledText(recordOf(users[ownerId]).name) ?? null
    } catch (error) {
      log.warn('share-state owner lookup failed', { owner: ownerId, err: error })
      return null
    }
  }

  /** The fields that do not depend on how the project was read. */
  const describe = (sharing: ProjectSharing, identity: AgentHomeIdentity | undefined) => ({
    ...sharing,
    shareableUrl: requests.addressOf(`/agents?${new URLSearchParams({ id: sharing.projectId })}`),
    currentUserEmail: identity?.primaryEmail || null,
    currentUserDorovId: identity?.dorovId || null,
  })

  // Reads the project and the current user, then the owner's name if the owner is somebody else.
  const getProjectShareState = async (givenId: string): Promise<ProjectShareState> => {
    const projectId = requireProjectId(givenId)
    // The two requests do not depend on each other and run together. findIdentity catches its own
    // failures, so only the project request can reject here.
    const [answer, identity] = await Promise.all([
      requests.getRecord('/api/project', { id: projectId }),
      findIdentity(),
    ])
    const project = projectIn(answer)
    const ownerDorovId = wireText(project.dorov_id)
    // With an unknown identity, a filled owner id counts as foreign, because it differs from
    // undefined. The name is then looked up even if the owner is the current user. An empty owner
    // id never leads to a lookup.
    const isForeign = ownerDorovId !== '' && ownerDorovId !== identity?.dorovId
    // Only an explicit false makes a project public: a missing is_private is read as private.
    const state = {
      ...describe(
        {
          projectId,
          isPrivate: project.is_private !== false,
          readPermissions: addressesIn(project.read_permissions),
          writePermissions: addressesIn(project.write_permissions),
        },
        identity,
      ),
      ownerDorovId,
      ownerDisplayName: isForeign ? await findOwnerName(projectId, ownerDorovId) : null,
    }
    // Logs how many people have access, not their addresses.
    log.info('share state loaded', {
      ...countsOf(state),
      ownerNamed: Number(state.ownerDisplayName !== null),
    })
    return state
  }

  return {
    getProjectShareState,

    /** Replaces all earlier sharing settings. */
    async updateProjectShareState(given: ProjectSharing): Promise<ProjectShareState> {
      // Cleans the input once. The request, the log and the fallback result all use these same
      // values.
      const sharing = {
        projectId: requireProjectId(given.projectId),
        isPrivate: given.isPrivate,
        readPermissions: canonicalAddresses(given.readPermissions),
        writePermissions: canonicalAddresses(given.writePermissions),
      }
      const { projectId, isPrivate, readPermissions, writePermissions } = sharing
      // Both lists are sent in full, so an address that the caller leaves out is not carried over
      // from the earlier settings.
      const answer = await requests.postRecord('/api/project/update', {
        id: projectId,
        is_private: isPrivate,
        read_permissions: readPermissions,
        write_permissions: writePermissions,
      })
      const { status } = answer
      // The comparison is by value and type: a missing status, null, 0 and '0' pass, while -1 or
      // 'failed' is a rejection.
      if (!SUCCESS.includes(status)) {
        const errorType = filledText(answer.error_type)
        // The server's message is preferred, then its error type. With { status: -1 } alone the
        // text is "update failed (status:-1)".
        const reason =
          filledText(answer.message) ?? errorType ?? `update failed (status:${JSON.stringify(status)})`
        log.warn('share update rejected', {
          projectId,
          status: JSON.stringify(status),
          reason: redactText(reason),
        })
        // Without an error type, Object.assign receives undefined and adds nothing, so errorType
        // exists on the error only when the server sent one.
        throw Object.assign(new Error(reason), errorType && { errorType })
      }
      log.info('share updated', countsOf(sharing))
      try {
        // Reads the project again, so the caller gets what the server stored and not merely what
        // was sent.
        return await getProjectShareState(projectId)
      } catch (error) {
        // The change was saved all the same.
        log.warn('share update post-refetch failed', { projectId, err: error })
        // Throwing here would report a saved change as failed. The result is built from the sent
        // values instead, with the current user's id in the owner field and no owner name.
        const identity = await findIdentity()
        return {
          ...describe(sharing, identity),
          ownerDorovId: identity?.dorovId ?? '',
          ownerDisplayName: null,
        }
      }
    },
  }
}

/**
 * Removes surrounding spaces and refuses a blank id before any request is sent.
 */
const requireProjectId = (given: string): string => {
  const projectId = given.trim()
  if (!projectId) throw new Error('projectId required')
  return projectId
}

/**
 * Reduces sharing settings to facts for the log: the flag becomes 0 or 1, and each list becomes
 * its length.
 */
const countsOf = ({ projectId, isPrivate, readPermissions, writePermissions }: ProjectSharing): LogFacts => ({
  projectId,
  isPrivate: Number(isPrivate),
  viewers: readPermissions.length,
  editors: writePermissions.length,
})

/** Reads the addresses of a project, which are texts, records and sometimes null. */
const addressesIn = (list: unknown): readonly string[] =>
  wireList(list).flatMap(entry =>
    typeof entry === 'string' ? entry.trim() || [] : (filledText(recordOf(entry).email) ?? []),
  )

const canonicalAddresses = (addresses: readonly string[]): readonly string[] => [
  ...new Set(addresses.map(address => address.trim().toLowerCase()).filter(Boolean)),
]
