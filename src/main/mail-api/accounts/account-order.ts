// The order in which the user wants to see the accounts. The first is the primary one.

import { getLogger } from '#main/foundation/logger.ts'
import { recordOf, stringsIn } from '#shared/read-fields.ts'
import type { MailApi } from '../mail-api.ts'
import { unwrapAnswer } from '../transport/envelope.ts'

const SETTINGS_PATH = '/api/vu-zodar/settings'

const log = getLogger('main')

export const accountOrder = ({ transport }: MailApi) => {
  let heldOrder: readonly string[] | undefined
  let generation = 0

  return {
    /** The held order stays until the caller clears it. */
    async reorderAccounts(accountIds: readonly string[]): Promise<void> {
      const action = 'reorderAccounts'
      const body = { account_order: accountIds }
      unwrapAnswer(await transport.put(action, `${SETTINGS_PATH}/accounts/order`, body), action)
      log.info(`[MailApi] ${action} succeeded count:${accountIds.length}`)
    },

    async getAccountOrder(): Promise<readonly string[]> {
      if (heldOrder) return heldOrder
      const action = 'getAccountOrder'
      const askedIn = generation
      const { settings } = unwrapAnswer(await transport.get(action, SETTINGS_PATH), action)
      const order = stringsIn(recordOf(settings).account_order)
      // After a clearing this answer is an older order, or another user's.
      if (askedIn === generation) heldOrder = order
      return order
    },

    clearAccountOrderCache(): void {
      heldOrder = undefined
      generation += 1
    },
  }
}
