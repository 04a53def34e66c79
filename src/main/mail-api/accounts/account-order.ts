// Stores the order in which the user wants to see the accounts. The first is the primary one.

import { getLogger } from '#main/foundation/logger.ts'
import { recordOf, stringsIn } from '#shared/read-fields.ts'
import type { MailApi } from '../mail-api.ts'
import { unwrapAnswer } from '../transport/envelope.ts'

const SETTINGS_PATH = '/api/vu-zodar/settings'

const log = getLogger('main')

export const accountOrder = ({ transport }: MailApi) => {
  let heldOrder: readonly string[] | undefined
  let generation = 0

  const readOrder = async (): Promise<readonly string[]> => {
    const action = 'getAccountOrder'
    const { settings } = unwrapAnswer(await transport.get(action, SETTINGS_PATH), action)
    return stringsIn(recordOf(settings).account_order)
  }

  return {
    /** Saves the order. The cached one stays until the caller clears it. */
    async reorderAccounts(accountIds: readonly string[]): Promise<void> {
      const action = 'reorderAccounts'
      const body = { account_order: accountIds }
      unwrapAnswer(await transport.put(action, `${SETTINGS_PATH}/accounts/order`, body), action)
      log.info(`[MailApi] ${action} succeeded`, { count: accountIds.length })
    },

    /**
     * Returns the order. `renew` asks the backend again, since another device may have changed it. Without
     * an answer the cached one stays.
     */
    async getAccountOrder({ renew = false } = {}): Promise<readonly string[]> {
      if (heldOrder && !renew) return heldOrder
      const askedIn = generation
      try {
        const order = await readOrder()
        // If the cache was cleared meanwhile, this answer is an older order, or another user's.
        if (askedIn === generation) heldOrder = order
        return order
      } catch (error) {
        if (heldOrder) return heldOrder
        throw error
      }
    },

    clearAccountOrderCache(): void {
      heldOrder = undefined
      generation += 1
    },
  }
}
