// The client of the backend's mail API. Its requests are grouped in files by subject. Each file exports one
// function that creates them, and is listed below in alphabetical order.

import type { BackendAccess } from '#main/session/backend-request.ts'
import { joinOperations } from '#shared/join-operations.ts'
import { createAccountResolvers } from './account-resolvers.ts'
import { accountList } from './accounts/account-list.ts'
import { accountOrder } from './accounts/account-order.ts'
import { accountRemoval } from './accounts/account-removal.ts'
import { imapSetup } from './accounts/imap-setup.ts'
import { oauthBind } from './accounts/oauth-bind.ts'
import { unreadCounts } from './accounts/unread-counts.ts'
import { batchActions } from './actions/batch-actions.ts'
import { folderCreation } from './actions/create-folder.ts'
import { invitations } from './actions/invitations.ts'
import { singleActions } from './actions/single-actions.ts'
import { singleRequests } from './actions/single-requests.ts'
import { changeFeed } from './changes/change-feed.ts'
import { longPolls } from './changes/long-poll.ts'
import { outlookDeltaLinks } from './changes/outlook-delta-links.ts'
import { type CreateNativeMailRuntime, createDirectRoute } from './direct/direct-route.ts'
import { nativeAccounts } from './direct/native-accounts.ts'
import type { CredentialKeychain } from './direct/runtime/credential-store.ts'
import { downloads } from './files/downloads.ts'
import { uploads } from './files/uploads.ts'
import { createRequestGates } from './gates/request-gates.ts'
import { folderPages } from './lists/folder-pages.ts'
import type { MailApi } from './mail-api.ts'
import { reading } from './reading/reading.ts'
import { drafts } from './sending/drafts.ts'
import { teamChatForwards } from './sending/forward-to-dezarud.ts'
import { scheduledSends } from './sending/scheduled-sends.ts'
import { sends } from './sending/send.ts'
import { inboxSettings } from './settings/inbox-settings.ts'
import { notificationSettings } from './settings/notification-settings.ts'
import { senderIdentity } from './settings/sender-identity.ts'
import { signatures } from './settings/signatures.ts'
import { templates } from './settings/templates.ts'
import { snooze } from './snooze/snooze.ts'
import { createTransport } from './transport/transport.ts'

/**
 * Each entry is a function that receives the one MailApi object built below, so all groups work
 * with the same transport, gates, direct route and resolvers. A new group has to be added here to
 * become part of the service.
 */
const createOperations = joinOperations({
  accountList,
  accountOrder,
  accountRemoval,
  batchActions,
  changeFeed,
  downloads,
  drafts,
  folderCreation,
  folderPages,
  imapSetup,
  inboxSettings,
  invitations,
  longPolls,
  nativeAccounts,
  notificationSettings,
  oauthBind,
  outlookDeltaLinks,
  reading,
  // Written inline because it creates nothing: it passes on the installers of the shared
  // resolvers, so that code holding the service can reach them after creation.
  resolverInstallers: ({ resolvers }: MailApi) => resolvers.installers,
  scheduledSends,
  senderIdentity,
  sends,
  signatures,
  singleActions,
  singleRequests,
  snooze,
  teamChatForwards,
  templates,
  unreadCounts,
  uploads,
})

/**
 * Derived from the joined groups, so it follows every change of their operations without a second
 * list.
 */
export type EmailApiService = ReturnType<typeof createOperations>

/**
 * Without createRuntime, the direct route receives undefined for it. The explicit undefined lets a
 * caller pass an optional value straight on.
 */
type Access = BackendAccess &
  Readonly<{ keychain: CredentialKeychain; createRuntime?: CreateNativeMailRuntime | undefined }>

/**
 * Every call builds its own gates, transport, direct route and resolvers, so two services share
 * none of these. Taking keychain and createRuntime out first keeps them away from the transport,
 * which gets the remaining backend access.
 */
export const createEmailApiService = ({ keychain, createRuntime, ...backend }: Access): EmailApiService => {
  const gates = createRequestGates()
  const transport = createTransport(backend)
  // Must come after the gates and the transport, because it takes both. They are the same
  // instances that the operations get, so direct and backend requests meet at the same gates.
  const direct = createDirectRoute({ transport, keychain, gates, createRuntime })
  return createOperations({ transport, gates, direct, resolvers: createAccountResolvers() })
}
