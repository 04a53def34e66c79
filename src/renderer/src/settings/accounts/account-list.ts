// The connected accounts in the user's order, which can be changed here. The first one is the primary account.

import { useTimeoutFn } from '@vueuse/core'
import { ref, shallowRef } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import { applySavedOrder } from '#renderer/core/saved-order.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { Account } from '#shared/types/account.ts'

type Accounts = readonly Account[]
type Order = readonly string[]

/** How long pushed lists may still have the old order after a change. */
const REORDER_SETTLE_MS = 600

const log = getLogger('Settings')

const idOf = ({ id }: Account): string => id

export const useAccountList = () => {
  const user = useUserScope()
  const accounts = shallowRef<Accounts>([])
  const accountsLoading = ref(true)
  const accountsLoadFailed = ref(false)

  /** Set while an account is being moved. */
  let orderBeforeDrag: Order | null = null
  let isSaving = false
  let isSaveDue = false
  const settling = useTimeoutFn(() => {}, REORDER_SETTLE_MS, { immediate: false })

  const takeAccounts = (listed: Accounts): void => {
    const keepsOrder = orderBeforeDrag !== null || isSaving || settling.isPending.value
    accounts.value = keepsOrder ? applySavedOrder(listed, accounts.value.map(idOf), idOf) : listed
    accountsLoading.value = false
    accountsLoadFailed.value = false
  }

  const loadAccounts = async (): Promise<void> => {
    const isLatest = user.fenceLatest('accounts')
    try {
      const listed = await useMail().listAccounts()
      if (isLatest()) takeAccounts(listed)
    } catch (error) {
      log.warn('[Settings] listAccounts failed', error)
      if (!isLatest()) return
      accountsLoading.value = false
      accountsLoadFailed.value = true
    }
  }

  user.listen(main => main.mail?.onAccountsChanged(() => void loadAccounts()))
  user.listen(main =>
    main.mail?.onAccountsUpdated(update => {
      if (Array.isArray(update.accounts)) takeAccounts(update.accounts)
    }),
  )

  /** Saves the order, with one request at a time, so that the newest order also arrives last. */
  const saveOrder = async (orderBefore: Order): Promise<void> => {
    isSaveDue = true
    if (isSaving) return
    isSaving = true
    let savedOrder = orderBefore
    while (isSaveDue) {
      isSaveDue = false
      const order = accounts.value.map(idOf)
      try {
        await useMail().reorderAccounts(order)
        savedOrder = order
      } catch (error) {
        log.error('[Settings] reorderAccounts failed, rolling back', error)
        // Only the order is undone: accounts may have been added and removed since.
        if (!isSaveDue) accounts.value = applySavedOrder(accounts.value, savedOrder, idOf)
      }
    }
    isSaving = false
    settling.start()
  }

  const onAccountDragStart = (): void => {
    orderBeforeDrag = accounts.value.map(idOf)
  }

  const moveAccount = (accountId: string, toIndex: number): void => {
    const moved = accounts.value.find(({ id }) => id === accountId)
    if (moved) accounts.value = accounts.value.filter(other => other !== moved).toSpliced(toIndex, 0, moved)
  }

  const onAccountDragEnd = (): void => {
    const orderBefore = orderBeforeDrag
    orderBeforeDrag = null
    if (orderBefore && accounts.value.map(idOf).join('\n') !== orderBefore.join('\n'))
      void saveOrder(orderBefore)
  }

  return {
    accounts,
    accountsLoading,
    accountsLoadFailed,
    loadAccounts,
    onAccountDragStart,
    moveAccount,
    onAccountDragEnd,
    /** Undoes the move when the account was dropped where it cannot stay. */
    cancelAccountDrag(): void {
      if (orderBeforeDrag) accounts.value = applySavedOrder(accounts.value, orderBeforeDrag, idOf)
      orderBeforeDrag = null
    },
  }
}

export type AccountList = ReturnType<typeof useAccountList>
