// Removes an account on the backend, and the login that this device has stored for it. The caller deletes
// its cached mail.

import { getLogger } from '#main/foundation/logger.ts'
import { imapAccountIdOf } from '#shared/mail/account-ids.ts'
import type { MailApi } from '../mail-api.ts'
import { _unwrapImapSmtp } from '../transport/envelope.ts'
import { invalidAccountResponse, unwrapAccountAnswer } from './account-answers.ts'
import { ACCOUNTS_PATH, imapAccountPath } from './paths.ts'

type Removal = Readonly<{ email: string; platform: string }>
type Cleanup = () => Promise<void>

const log = getLogger('main')

export const accountRemoval = ({ transport, direct }: MailApi) => {
  /**
   * Prepares the cleanup before the removal begins. It runs once, never rejects, and spares an account that
   * was connected again.
   */
  const prepareAccountRemovalCleanup = ({ email, platform }: Removal): Cleanup => {
    let pending = platform === 'imap' ? direct.runtime()?.captureRemoval(imapAccountIdOf(email)) : undefined
    return async () => {
      const removeLocally = pending
      pending = undefined
      try {
        await removeLocally?.()
      } catch (error) {
        log.warn('[MailApi] removeAccount local_cleanup_deferred', error)
      }
    }
  }

  const removeImapSmtpAccount = async (email: string, cleanup: Cleanup): Promise<void> => {
    const action = 'removeImapSmtpAccount'
    const client = await transport.delete(action, imapAccountPath(imapAccountIdOf(email)))
    const { removed } = _unwrapImapSmtp(client, action)
    if (!client.ok || removed !== true) throw invalidAccountResponse(action)
    await cleanup()
    log.info(`[MailApi] ${action} succeeded`)
  }

  return {
    prepareAccountRemovalCleanup,

    async removeAccount(removal: Removal, cleanup = prepareAccountRemovalCleanup(removal)): Promise<void> {
      const { email, platform } = removal
      if (platform === 'imap') return removeImapSmtpAccount(email, cleanup)
      const action = 'removeAccount'
      const path = `${ACCOUNTS_PATH}/${encodeURIComponent(email)}`
      unwrapAccountAnswer(await transport.delete(action, path, { platform }), action)
      log.info(`[MailApi] ${action} succeeded`, { email, platform })
    },
  }
}
