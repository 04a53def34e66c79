// What the screens of the calendar ask of mailboxes and of the team chat. Answers come in their envelope.

import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { untilBrowserShows } from '#renderer/mail/browser-start.ts'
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
  if (answer.success) await untilBrowserShows()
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
    /** A new mailbox brings its calendar. */
    addAccount: (provider: Provider) => signIn(provider),
    /** The calendar belongs to what the user allows for the mailbox. */
    async reconnectAccount(accountId: string, provider: Provider) {
      // The sign-in is worth a try whether or not the earlier failures are forgotten.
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
