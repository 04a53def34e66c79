import { recordOf, textOf } from '#shared/outside-values.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'

const SERVER_ID = /^srv_[\w-]{1,60}$/
const AGENT_ID = /^agent_[\w-]{1,58}$/

/** Whether both ids are well formed, and can stand in the path of a request. */
export const isAgentIdentity = ({
  serverId,
  agentId,
}: Pick<DezarudTarget, 'serverId' | 'agentId'>): boolean => SERVER_ID.test(serverId) && AGENT_ID.test(agentId)

/**
 * Checks a target, which can also come from a stored conversation. Throws for one that no request may name.
 */
export const normalizeDezarudTarget = (given: unknown): DezarudTarget => {
  const record = recordOf(given)
  const read = (name: keyof DezarudTarget) => textOf(record[name]).trim()
  const target = {
    ownerId: read('ownerId'),
    agentId: read('agentId'),
    serverId: read('serverId'),
    serverSlug: read('serverSlug'),
  }
  const isComplete = target.ownerId !== '' && target.serverSlug !== ''
  if (!isComplete || !isAgentIdentity(target)) throw new Error('Invalid Dezarud agent identity')
  return target
}
