// Finds the account to which the results of a skill are sent. The server keeps an account's id or only an address.

import type { Account } from '#shared/types/account.ts'
import type { SkillSchedule } from '#shared/types/agent-home.ts'

type Mailboxes = readonly Pick<Account, 'id' | 'email'>[]

/** Returns the id of the one connected account that is meant; otherwise the target as it is. */
export const resolveDeliveryAccountId = (target: string, accounts: Mailboxes): string => {
  if (!target || accounts.some(({ id }) => id === target)) return target
  const wanted = target.toLowerCase()
  const [match, ...others] = accounts.filter(({ id, email }) =>
    [id, email].some(name => name?.toLowerCase() === wanted),
  )
  return match && others.length === 0 ? match.id : target
}

/** Returns the address that gets the results, or an empty text while they are not sent. */
export const scheduleDeliveryEmail = (
  { emailDelivery, emailDeliveryAccounts }: SkillSchedule,
  accounts: Mailboxes,
): string => {
  const target = (emailDelivery && emailDeliveryAccounts?.[0]) || ''
  const accountId = resolveDeliveryAccountId(target, accounts)
  return accounts.find(({ id }) => id === accountId)?.email || target
}
