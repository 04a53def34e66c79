// Opens a sample account whose inbox the sync engine has filled, so that the next update reads the change feed.

import { type Answer, json } from '#local-backend/answers.ts'
import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import type { UpdateFolderOptions } from '#main/mail/sync/sync-types.ts'
import { CHANGES_ROUTE, openSync } from './open-sync.ts'

type Options = Parameters<typeof openSync>[0]

export const openLiveInbox = async (provider: Mailbox['provider'], options: Options = {}) => {
  const opened = await openSync({ messagesPerMailbox: 20, ...options })
  const { backend, manager } = opened
  const mailbox = opened.mail.of(provider)
  const { accountId } = mailbox
  const inboxId = mailbox.folderId('inbox')
  const update = (updateOptions: UpdateFolderOptions = {}, folderId = inboxId) =>
    manager.updateFolder(accountId, folderId, { bypassThrottle: true, ...updateOptions })

  const first = await update()
  const progress = manager.state.initialSync.accounts[accountId]
  if (!first.ok || !progress) throw new Error(`The inbox did not fill: ${JSON.stringify(first)}`)

  return {
    ...opened,
    mailbox,
    accountId,
    inboxId,
    progress,
    update,

    /** Delivers messages and returns their ids. */
    deliver: (count: number) => Array.from({ length: count }, () => mailbox.deliver({ attachments: [] }).id),

    /** Sets the answers to the next requests for changes. With null the server answers. */
    answerChanges(...answers: readonly (Answer | null)[]): void {
      for (const answer of answers) backend.faults.plan(CHANGES_ROUTE, answer ? { answer } : {})
    },

    /** Returns the bodies of all requests for changes so far. */
    changeRequests: () =>
      backend.requests
        .to(CHANGES_ROUTE)
        .map(request => request.json() as Readonly<{ history_id: string; page_token?: string }>),

    /** Returns the account's progress as a restart would find it. */
    async readSavedProgress() {
      const restarted = opened.startManager()
      await restarted.hydrate()
      return restarted.state.initialSync.accounts[accountId]
    },
  }
}

export const changesPage = (changes: readonly object[], fields: object = {}): Answer =>
  json({ status: 0, changes, ...fields })

export const withRetryAfter = (answer: Answer, seconds: number): Answer => ({
  ...answer,
  headers: { ...answer.headers, 'retry-after': String(seconds) },
})
