// The client of the backend's mail API. Its requests lie in files by subject: a file exports one function that makes
// them, and has its place in the list below, in alphabetical order.

import type { BackendAccess } from '#main/session/backend-request.ts'
import { joinOperations } from '#shared/join-operations.ts'
import { changeFeed } from './changes/change-feed.ts'
import { longPolls } from './changes/long-poll.ts'
import { outlookDeltaLinks } from './changes/outlook-delta-links.ts'
import { type CreateNativeMailRuntime, createDirectRoute } from './direct/direct-route.ts'
import { nativeAccounts } from './direct/native-accounts.ts'
import { createRequestGates } from './gates/request-gates.ts'
import { folderPages } from './lists/folder-pages.ts'
import { inboxSettings } from './settings/inbox-settings.ts'
import { notificationSettings } from './settings/notification-settings.ts'
import { snooze } from './snooze/snooze.ts'
import { createTransport } from './transport/transport.ts'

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

export type EmailApiService = ReturnType<typeof createOperations>

type Access = BackendAccess & Readonly<{ createRuntime?: CreateNativeMailRuntime }>

export const createEmailApiService = ({ auth, environment, createRuntime }: Access): EmailApiService => {
  const gates = createRequestGates()
  const direct = createDirectRoute({ auth, gates, createRuntime })
  return createOperations({ transport: createTransport({ auth, environment }), gates, direct })
}
