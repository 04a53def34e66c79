// Restores what a list of the accounts lacks. When the backend cannot reach a provider, it lists the account without
// folders and groups; this puts back what the registry knew, and never takes anything away.

import { flattenAccountFolders, hasLoadedFolderTree } from '#shared/mail/folder-tree.ts'
import type { Account, AccountFolders, Folder } from '#shared/types/account.ts'
import type { Log } from '#shared/types/log.ts'

/**
 * Settings that stay when a row leaves them out, since it then says nothing about them. Null says that one was cleared.
 */
const CARRIED_ACCOUNT_SETTINGS = [
  'preferredFromAddress',
  'senderName',
  'defaultSenderName',
  'promoSignatureEnabled',
  // The backend learns these from the provider, which can be out of reach.
  'sendAs',
  'selfAddresses',
  'oauthLoginAliases',
] as const

export const carryForwardSettings = (previous: Account | undefined, account: Account): Account => {
  if (!previous) return account
  const omitted = CARRIED_ACCOUNT_SETTINGS.filter(
    key => account[key] === undefined && previous[key] !== undefined,
  )
  return { ...account, ...Object.fromEntries(omitted.map(key => [key, previous[key]])) }
}

export const _carryForwardFolders = (
  log: Log,
  registry: ReadonlyMap<string, Account>,
  incoming: readonly Account[],
): readonly Account[] =>
  incoming.map(listed => {
    const previous = registry.get(listed.id)
    if (!previous) return listed
    const hasLostFolders = hasLoadedFolderTree(previous) && isUnexplainedEmpty(listed)
    const account = _carryForwardGroups(log, previous, listed, hasLostFolders)
    if (!previous.folders) return account
    if (hasLostFolders) {
      const { primary = [], more = [] } = previous.folders
      log.warn('Folder list empty on refresh; keeping cached folders', {
        accountId: account.id,
        prevPrimary: primary.length,
        prevMore: more.length,
      })
      return { ...account, folders: previous.folders }
    }
    return account.folders
      ? { ...account, folders: restoreWellKnownNames(previous.folders, account.folders) }
      : account
  })

const isUnexplainedEmpty = (account: Account): boolean =>
  !hasLoadedFolderTree(account) && (account.foldersUnavailable ?? !(account.needsReauth || account.suspended))

/**
 * Keeps the groups that a list has lost. One fetch yields folders and groups, so "no groups left" is only true beside a
 * filled folder list.
 */
const _carryForwardGroups = (
  log: Log,
  { groups }: Account,
  account: Account,
  hasLostFolders: boolean,
): Account => {
  if (!groups) return account
  if (!account.groups) return account.providerDegraded ? { ...account, groups } : account
  if (account.groups.length > 0 || groups.length === 0) return account
  if (!account.providerDegraded && !hasLostFolders) return account
  const reason = account.providerDegraded ? 'provider_degraded' : 'folder_fetch_failed'
  log.warn('Group list empty on refresh; keeping cached groups', {
    accountId: account.id,
    prevGroups: groups.length,
    reason,
  })
  return { ...account, groups }
}

/**
 * Restores the well-known names that the backend sometimes drops from Outlook folders, because every lookup of a
 * special folder depends on them. A name that another folder has now was not dropped: the user or the server has chosen
 * that folder instead.
 */
const restoreWellKnownNames = (previous: AccountFolders, tree: AccountFolders): AccountFolders => {
  const taken = new Set(flattenAccountFolders(tree).map(({ wellKnownName }) => wellKnownName))
  const dropped = flattenAccountFolders(previous).filter(
    ({ wellKnownName }) => wellKnownName && !taken.has(wellKnownName),
  )
  const names = new Map(dropped.map(({ id, wellKnownName }) => [id, wellKnownName]))
  const restore = (folder: Folder): Folder => ({
    ...folder,
    wellKnownName: folder.wellKnownName || (names.get(folder.id) ?? folder.wellKnownName),
    ...(folder.children && { children: folder.children.map(restore) }),
  })
  return { primary: tree.primary?.map(restore) ?? [], more: tree.more?.map(restore) ?? [] }
}
