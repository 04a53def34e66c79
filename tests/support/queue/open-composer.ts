// Uses the queue service as a composer of one account does.

import type { Endpoint } from '#local-backend/http/endpoints.ts'
import type { Fault } from '#local-backend/http/faults.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { composeData } from '../compose-data.ts'
import type { OpsOptions } from './open-ops.ts'
import { openOpsMail } from './open-ops-mail.ts'

export const SAVE_ROUTE = 'POST /api/vu-zodar/emails/draft/upsert'
export const SEND_ROUTE = 'POST /api/vu-zodar/emails/send'

const SUBJECT = 'Written by a test'

/** Opens the queue. Requests that fail on the network are tried again at once, unless `options` say otherwise. */
export const openComposer = async (provider: 'gmail' | 'outlook' = 'gmail', options: OpsOptions = {}) => {
  const opened = await openOpsMail({
    queue: { isSendByDraftRevisionEnabled: () => true, delays: { networkMs: () => 0 }, ...options },
  })
  const { ops, mail, backend, storage } = opened
  const box = mail.of(provider)
  const { accountId } = box
  const draftsFolder = box.folderId('drafts')
  const message = (body: string, more: Partial<ComposeEmailData> = {}) =>
    composeData({ accountId, accountEmail: box.owner.address, subject: SUBJECT, body, ...more })
  const save = async (body: string, more?: Partial<ComposeEmailData>) =>
    (await ops.queueDraftUpsert(message(body, more))).emailId

  return {
    ...opened,
    box,
    accountId,
    draftsFolder,
    message,
    save,

    /** Uploads a draft, and returns the id that the server has given it. */
    async upload(body: string, more?: Partial<ComposeEmailData>): Promise<string> {
      const emailId = await save(body, more)
      await opened.untilSettled()
      return ops.resolveEmailId(emailId)
    },

    /** Returns the texts that the test has written, as the server has them. */
    onServer: (folder: 'drafts' | 'sent') =>
      box.messages
        .filter(({ subject, folderIds }) => subject === SUBJECT && folderIds.includes(box.folderId(folder)))
        .map(({ written }) => written?.html),

    /** Returns the texts that Drafts lists on this device, each with its state if it has one. */
    async shownDrafts(): Promise<readonly string[]> {
      const ids = await opened.shownIds(accountId, draftsFolder)
      return Promise.all(
        ids.map(async id => {
          const row = await storage.getEmail(id)
          return [row?.htmlBody, row?.draftState].filter(Boolean).join(' ')
        }),
      )
    },

    /** Makes the next request wait at the server until `release`, and then fail. */
    holdRequest(endpoint: Endpoint, fault: Fault = {}) {
      const { promise, resolve } = Promise.withResolvers<void>()
      backend.faults.plan(endpoint, { ...fault, heldUntil: promise })
      const position = backend.requests.to(endpoint).length + 1
      return { arrival: () => backend.requests.waitFor(endpoint, position), release: resolve }
    },
  }
}
