import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import { recordOf } from '#shared/read-fields.ts'
import type { CloudConnections } from '#shared/types/cloud-files.ts'
import { getFromDrive } from './cloud-request.ts'

const log = getLogger('main')

export const connectedSources = (backend: BackendAccess) => ({
  /**
   * Never rejects, and reports drives as connected when it cannot find out: one that does not work says so
   * itself, while a hidden one is never found.
   */
  async getConnectedSources(): Promise<CloudConnections> {
    try {
      const answer = await getFromDrive(backend, '/api/personalization/get_installed_custom_tools')
      const tools = recordOf(answer.installed_custom_tools)
      return { gdrive: Boolean(tools.google_drive), sharepoint: Boolean(tools.sharepoint) }
    } catch (error) {
      const reason = `error: ${safeMessageOf(error)}`
      log.warn('[CloudFiles] getConnectedSources failed — defaulting to visible', reason)
      return { gdrive: true, sharepoint: true }
    }
  },
})
