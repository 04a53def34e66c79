import { firstOf, recordOf } from '#shared/read-fields.ts'
import { clearAuthFailures } from '../direct/auth-failure-gate.ts'
import type { MailApi } from '../mail-api.ts'
import { unwrapAnswer } from '../transport/envelope.ts'

type DeltaLinkParams = Readonly<{
  accountId: string
  afterDate: string
  /** "high" returns only the inbox and sent mail. */
  priority?: string | undefined
  /** Returns only these folders, by their well-known names. */
  folders?: readonly string[] | undefined
}>

/** The change cursors of an Outlook account, by the folder's well-known name. */
export type OutlookDeltaLinks = Readonly<{
  deltaLinks: Readonly<Record<string, string>>
  /** Folders for which the server got no cursor, in its own form. */
  failedFolders?: unknown
}>

export const outlookDeltaLinks = ({ transport, gates }: MailApi) => ({
  async getOutlookDeltaLinks(params: DeltaLinkParams): Promise<OutlookDeltaLinks> {
    const action = 'getOutlookDeltaLinks'
    const { accountId, afterDate, priority, folders } = params
    gates._assertNotAuthBlocked(accountId, action)
    const client = await transport.post(
      action,
      '/api/vu-zodar/outlook/delta-links',
      // Without the account the cursors would belong to the user's default account.
      { after_date: afterDate, account_id: accountId, priority, folders },
      { timeout: 60_000 },
    )
    gates._assertNotThrottled(client, action)
    gates._assertAccountAuthHealthy(client, accountId, action)
    const answer = unwrapAnswer(client, action)
    clearAuthFailures(accountId)
    const links = Object.entries(recordOf(firstOf(answer, 'delta_links', 'deltaLinks')))
    return {
      deltaLinks: Object.fromEntries(
        links.filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
      ),
      failedFolders: firstOf(answer, 'failed_folders', 'failedFolders'),
    }
  },
})
