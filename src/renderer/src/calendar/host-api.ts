// What the calendar's screens ask of the mailboxes and of the team chat. Each call answers with an `IpcResult`.

import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { waitUntilBrowserShows } from '#renderer/mail/browser-start.ts'
import type { inboxTable } from '#shared/bridge/inbox.ts'
import type { mailTable } from '#shared/bridge/mail.ts'
import type { nativeAgentTable } from '#shared/bridge/native-agent.ts'
import type { NamespaceApi } from '#shared/bridge/table.ts'

type MailApi = NamespaceApi<typeof mailTable>
type InboxApi = NamespaceApi<typeof inboxTable>
type AgentApi = NamespaceApi<typeof nativeAgentTable>
type Provider = Parameters<MailApi['addAccount']>[0]

const signIn = async (...request: Parameters<MailApi['addAccount']>) => {
  const answer = await callMain(main => main.mail?.addAccount(...request))
  if (answer.success) await waitUntilBrowserShows()
  return answer
}

export const calendarHostApi = {
  mail: {
    search: (...search: Parameters<MailApi['search']>) => callMain(main => main.mail?.search(...search)),
    downloadAttachment: (...file: Parameters<MailApi['downloadAttachment']>) =>
      callMain(main => main.mail?.downloadAttachment(...file)),
    listAccounts: (...options: Parameters<MailApi['listAccounts']>) =>
      callMain(main => main.mail?.listAccounts(...options)),
    onAccountsChanged: (...listener: Parameters<MailApi['onAccountsChanged']>) =>
      listenToMain(main => main.mail?.onAccountsChanged(...listener)),
    /** Signs in to a new mailbox, which brings its calendar along. */
    addAccount: (provider: Provider) => signIn(provider),
    /** Signs in to a mailbox again. The calendar uses the permissions granted for the mailbox. */
    async reconnectAccount(accountId: string, provider: Provider) {
      // The sign-in is worth a try even if the earlier failures could not be cleared.
      await callMain(main => main.mail?.clearAuthFailures(accountId))
      return signIn(provider, { reconnectAccountId: accountId })
    },
  },
  nativeAgent: {
    dezarudCalendarGroup: (...meeting: Parameters<AgentApi['dezarudCalendarGroup']>) =>
      callMain(main => main.nativeAgent?.dezarudCalendarGroup(...meeting)),
    dezarudCalendarGroupCreate: (...meeting: Parameters<AgentApi['dezarudCalendarGroupCreate']>) =>
      callMain(main => main.nativeAgent?.dezarudCalendarGroupCreate(...meeting)),
    dezarudCalendarGroupOpen: (...group: Parameters<AgentApi['dezarudCalendarGroupOpen']>) =>
      callMain(main => main.nativeAgent?.dezarudCalendarGroupOpen(...group)),
    dezarudCalendarGroupInvite: (...guests: Parameters<AgentApi['dezarudCalendarGroupInvite']>) =>
      callMain(main => main.nativeAgent?.dezarudCalendarGroupInvite(...guests)),
  },
  inbox: {
    onAction: (...listener: Parameters<InboxApi['onAction']>) =>
      listenToMain(main => main.inbox?.onAction(...listener)),
  },
} as const
