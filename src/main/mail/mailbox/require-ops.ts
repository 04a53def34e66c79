/*
 * Hands out the mailbox's operations service, and throws `mailbox_not_open` when there is none.
 */
import type { OpsService } from '../ops/ops-service.ts'
import type { MailboxContext } from './mailbox-context.ts'

export const _requireOps = ({ opsService }: MailboxContext): OpsService => {
  if (!opsService) throw new Error('mailbox_not_open')
  return opsService
}
