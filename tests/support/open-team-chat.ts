import { createDezarudService } from '#main/agent/workspace/dezarud-service.ts'
import { afterUse } from './after-use.ts'
import { openMailApi } from './open-mail-api.ts'
import { temporaryFolder } from './temporary-folder.ts'

/** Opens the team chat of the sample user. `start` does what a start of the application does. */
export const openTeamChat = async () => {
  const { backend, auth, environment } = await openMailApi({ messagesPerMailbox: 1 })
  const userDataPath = temporaryFolder()
  return {
    backend,
    auth,
    environment,
    userDataPath,
    start(userId = 'ada') {
      const team = createDezarudService({ auth, environment, userDataPath })
      afterUse(team.stop)
      team.startForUser(userId)
      return team
    },
  }
}
