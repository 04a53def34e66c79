// The client of the platform's mail API. Its requests lie in files by subject: a file exports one function that makes
// them, and has its place in the list below, in alphabetical order.

import type { PlatformAccess } from '#main/session/platform-request.ts'
import { joinOperations } from '#shared/join-operations.ts'
import { changeFeed } from './change-feed.ts'
import { type CreateNativeMailRuntime, createDirectRoute } from './direct-route.ts'
import { folderPages } from './folder-pages.ts'
import { inboxSettings } from './inbox-settings.ts'
import { longPolls } from './long-poll.ts'
import type { MailApi } from './mail-api.ts'
import { nativeAccounts } from './native-accounts.ts'
import { notificationSettings } from './notification-settings.ts'
import { outlookDeltaLinks } from './outlook-delta-links.ts'
import { createRequestGates } from './request-gates.ts'
import { snooze } from './snooze.ts'
import { createTransport } from './transport.ts'

const createOperations = joinOperations({
  changeFeed,
  folderPages,
  inboxSettings,
  longPolls,
  nativeAccounts,
  notificationSettings,
  outlookDeltaLinks,
  snooze,
})

class JoinedOperations {
  constructor(api: MailApi) {
    Object.assign(this, createOperations(api))
  }
}

const Operations = JoinedOperations as new (api: MailApi) => ReturnType<typeof createOperations>

type Access = PlatformAccess & Readonly<{ createRuntime?: CreateNativeMailRuntime }>

export class EmailApiService extends Operations {
  constructor({ auth, environment, createRuntime }: Access) {
    const gates = createRequestGates()
    const direct = createDirectRoute({ auth, gates, createRuntime })
    super({ transport: createTransport({ auth, environment }), gates, direct })
  }
}
