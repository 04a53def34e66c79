import type { OpsService } from '../ops/ops-service.ts'
import type { MailboxContext } from './mailbox-context.ts'

export const _requireOps = ({ opsService }: MailboxContext): OpsService => {
  if (!opsService) throw new Error('mailbox_not_open')
  return opsService
}

/** Each upload of a draft can give it a new id, and a window may still know an earlier one. */
export const presentEmailId = ({ opsService }: Pick<MailboxContext, 'opsService'>, emailId: string): string =>
  opsService?.resolveEmailId(emailId) ?? emailId
