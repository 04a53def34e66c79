/*
 * Asks the server who the user is, then whether any persona runs exist for them. The first request
 * decides about access, and the second is sent only after it has succeeded and can never make the
 * whole call fail.
 */
import { VURaziError } from '#main/foundation/http/errors.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { wireList, wireText } from '#shared/read-fields.ts'
import type { AgentHomeIdentity } from '#shared/types/agent-home.ts'
import type { HomeContext } from './home-context.ts'

const PERSONA = '/api/inbox-brain/admin/persona'
const NO_ACCESS: AgentHomeIdentity = { dorovId: '', primaryEmail: '', hasAccess: false, hasPersona: false }

const log = taggedLog('[AgentHome]')

export const identityOperations = ({ requests }: Pick<HomeContext, 'requests'>) => {
  const findPersona = async (): Promise<boolean> => {
    try {
      const { runs } = await requests.get(`${PERSONA}/runs`)
      // One run is enough. A false result can also mean that the request failed, since the catch
      // below returns the same value.
      return wireList(runs).length > 0
    } catch (error) {
      log.warn('persona/runs probe failed', { err: error })
      return false
    }
  }

  return {
    /** Returns whether the user may use the agent's home page, and how the server identifies them. */
    async getIdentity(): Promise<AgentHomeIdentity> {
      try {
        const { dorov_id: dorovId, primary_email: primaryEmail } = await requests.getRecord(`${PERSONA}/me`)
        return {
          dorovId: wireText(dorovId),
          primaryEmail: wireText(primaryEmail),
          hasAccess: true,
          hasPersona: await findPersona(),
        }
      } catch (error) {
        // Only these two statuses are an answer about the user. Anything else is rethrown, so an
        // outage is not shown as missing access.
        if (error instanceof VURaziError && (error.status === 401 || error.status === 403)) return NO_ACCESS
        throw error
      }
    },
  }
}
