// Lists the user's connected accounts. The backend lists them all; the folders of an IMAP account come from
// its own mail server if this device connects to it.

import { getLogger } from '#main/foundation/logger.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isRecord } from '#shared/outside-values.ts'
import { type WireRecord, wireText } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { Account, AccountFolders, MailboxStats } from '#shared/types/account.ts'
import {
  clearForProvenLogin,
  getAuthBlockReason,
  isAccountAuthBlocked,
  isRefusedHereAlone,
} from '../direct/auth-failure-gate.ts'
import { folderProjection, folderRoleOwners, isSelectable } from '../direct/imap/folder-roles.ts'
import type { ImapFolder, NativeImap } from '../direct/native-imap.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { parseAccount } from '../wire/account.ts'
import { parseImapAccount } from '../wire/imap-account.ts'
import { _parseImapFolder, splitByWellKnownName } from '../wire/imap-folder.ts'
import { _parseMailboxStats } from '../wire/mailbox-stats.ts'
import { invalidAccountResponse, unwrapAccountAnswer } from './account-answers.ts'
import { _verifyImapRecovery } from './imap-recovery.ts'
import { ACCOUNTS_PATH } from './paths.ts'

type ListOptions = Readonly<{
  includeFolders?: boolean
  includeGroups?: boolean
  includeMailboxStats?: boolean
  /** Asks the mail server for the folders of an IMAP account, which are otherwise up to a minute old. */
  renewFolders?: boolean
  /**
   * Reads the accounts whose mail this device has. With them the list succeeds although an entry cannot be
   * read.
   */
  readKnown?: () => Promise<readonly Account[]>
}>

/** `includeServerImap` asks the backend for the folders of IMAP accounts too. */
type Listing = ListOptions & Readonly<{ includeServerImap?: boolean }>

type Entry = Readonly<{ entry: WireRecord; account: Account }>

type AccountsWithStats = Readonly<{
  accounts: readonly Account[]
  /** Keyed by account id. */
  stats: Readonly<Record<string, MailboxStats>>
}>

const ACTION = 'listAccounts'
const LIST_TIMEOUT_MS = 25_000
const PROVIDERS: readonly string[] = ['gmail', 'outlook', 'imap']
/**
 * Folders that every IMAP account needs. Without them the user would not find drafts, sent or deleted mail
 * again.
 */
const NEEDED_ROLES = ['drafts', 'sent', 'trash'] as const

const log = getLogger('main')

export const accountList = (api: MailApi) => ({
  /** Returns the accounts in the backend's order. The user's order comes from `getAccountOrder`. */
  listAccounts: async (options: ListOptions = {}): Promise<readonly Account[]> =>
    (await _listAccounts(api, options)).accounts,

  listAccountsWithMailboxStats: (): Promise<AccountsWithStats> =>
    _listAccounts(api, { includeMailboxStats: true }),
})

const _listAccounts = async (api: MailApi, listing: Listing): Promise<AccountsWithStats> => {
  const { includeFolders = false, includeMailboxStats = false } = listing
  const entries = await readEntries(await requestEntries(api, listing), listing.readKnown)
  // Runs in parallel, so that a mail server that does not answer delays no other account.
  const completed = await Promise.all(entries.map(entry => completeAccount(api, entry, listing)))
  const accounts = completed.filter(account => account !== null)
  if (accounts.length < entries.length) return _listAccounts(api, { ...listing, includeServerImap: true })
  const imapCount = accounts.filter(account => account.platform === 'imap').length
  log.info(`[MailApi] ${ACTION} returned`, {
    count: accounts.length,
    imap: imapCount,
    includeFolders,
    includeMailboxStats,
  })
  const stats = includeMailboxStats
    ? entries.map(({ entry, account }) => [account.id, _parseMailboxStats(entry)])
    : []
  return { accounts, stats: Object.fromEntries(stats) }
}

/** Returns null when only the backend knows the folders, and was not asked for them. */
const completeAccount = async (
  api: MailApi,
  { entry, account: listed }: Entry,
  listing: Listing,
): Promise<Account | null> => {
  const recovered = isPausedImap(listed) ? await recoverImap(api, listed) : listed
  const account = entry.degraded === true ? markDegraded(recovered, entry) : recovered
  if (account.platform !== 'imap' || !listing.includeFolders || !api.direct.runtime()) return account
  const served = await withDeviceFolders(api, account, listing)
  if (served || !listing.includeServerImap) return served
  // The backend cannot serve the account either.
  if (!account.folders) api.direct.runtime()?.suspend(account.id)
  return account
}

const requestEntries = async (
  { transport, direct }: MailApi,
  listing: Listing,
): Promise<readonly WireRecord[]> => {
  const query = {
    ...(direct.runtime() && !listing.includeServerImap && { client_imap: true }),
    ...(listing.includeFolders && { include_folders: true }),
    ...(listing.includeGroups && { include_groups: true }),
    ...(listing.includeMailboxStats && { include_mailbox_stats: true }),
  }
  const client = await transport.get(ACTION, ACCOUNTS_PATH, query, { timeout: LIST_TIMEOUT_MS })
  const answer = unwrapAccountAnswer(client, ACTION)
  const entries = [answer.accounts, answer.data].find(Array.isArray)
  if (!entries?.every(isRecord)) throw invalidAccountResponse(ACTION)
  return entries
}

/**
 * Reads all entries. An account that was skipped would count as removed, so one malformed entry fails the
 * listing, unless all known accounts are there: then the known record replaces the entry, or the entry is
 * left out.
 */
const readEntries = async (
  entries: readonly WireRecord[],
  readKnown: Listing['readKnown'],
): Promise<readonly Entry[]> => {
  const parsed = entries.flatMap(entry => pair(entry, parseEntry(entry)))
  if (parsed.length === entries.length) return parsed
  const known = new Map((await readKnown?.())?.map(account => [account.id, account]))
  const read = entries.flatMap(entry => pair(entry, parseEntry(entry) ?? known.get(wireText(entry.id))))
  const ids = new Set(read.map(({ account }) => account.id))
  if (!readKnown || ids.size === 0 || !ids.isSupersetOf(known)) throw invalidAccountResponse(ACTION)
  log.warn(`[MailApi] ${ACTION} could not read every entry`, { count: entries.length - parsed.length })
  return read
}

const pair = (entry: WireRecord, account: Account | null | undefined): readonly Entry[] =>
  account ? [{ entry, account }] : []

const parseEntry = (entry: WireRecord): Account | null => {
  const isImap = entry.platform === 'imap' || isImapAccountId(wireText(entry.id))
  const account = isImap ? parseImapAccount(entry) : parseAccount(entry)
  return account?.id.trim() && account.email.trim() && PROVIDERS.includes(account.platform) ? account : null
}

const isPausedImap = ({ id, platform, needsReauth, suspended }: Account): boolean =>
  platform === 'imap' &&
  (needsReauth || suspended || (isAccountAuthBlocked(id) && getAuthBlockReason(id) === 'needs_reauth'))

const recoverImap = async ({ transport, direct }: MailApi, account: Account): Promise<Account> => {
  if (!(await _verifyImapRecovery(transport, account.id, account.imapLastValidatedAt ?? null))) return account
  const isLeftToBackend = isRefusedHereAlone(account.id)
  clearForProvenLogin(account.id)
  // Otherwise the next refusal would ask the user for a password that is right.
  if (isLeftToBackend) direct.runtime()?.leaveToBackend(account.id)
  // The next operation then fetches the login again.
  else direct.runtime()?.suspend(account.id)
  return { ...account, needsReauth: false, suspended: false, reauthReason: null, reauthDetectedAt: null }
}

const markDegraded = (account: Account, entry: WireRecord): Account => ({
  ...account,
  providerDegraded: true,
  ...(typeof entry.degraded_reason === 'string' && { providerDegradedReason: entry.degraded_reason }),
  ...(!('folders' in entry) && { foldersUnavailable: true }),
})

/**
 * Adds the folders as this device lists them, or returns null when it does not connect to the account. A
 * mail server that fails never fails the listing.
 */
const withDeviceFolders = async (
  { direct }: MailApi,
  account: Account,
  { includeServerImap, renewFolders }: Listing,
): Promise<Account | null> => {
  try {
    const served = await direct._direct(account.id, ACTION, imap => {
      if (renewFolders) imap.forgetFolders()
      return listNeededFolders(imap)
    })
    return served && { ...account, folders: projectFolders(served.value) }
  } catch (error) {
    const code = error instanceof MailApiError ? error.code : 'network'
    log.warn('[MailApi] Native folder hydration unavailable', { accountId: shortHash(account.id), code })
    const { folders, ...rest } = account
    return {
      ...rest,
      ...(includeServerImap && folders ? { folders } : { foldersUnavailable: true }),
      needsReauth: account.needsReauth || code === 'needs_reauth',
    }
  }
}

/** Lists the folders, and creates missing ones: a new account may have only its inbox. */
const listNeededFolders = async (imap: NativeImap): Promise<readonly ImapFolder[]> => {
  const listed = await imap.folders()
  const owned = new Set(folderRoleOwners(listed).values())
  const missing = NEEDED_ROLES.filter(role => !owned.has(role))
  // A list without the inbox is incomplete.
  if (missing.length === 0 || !owned.has('inbox')) return listed
  for (const role of missing)
    await imap
      .destination(role)
      .catch(error => log.warn('[MailApi] IMAP folder not made', { role, reason: error }))
  return imap.folders()
}

/**
 * Converts the folders into a flat list, in which a nested folder names its parent. Of two folders with the
 * same role, the second counts as the user's own.
 */
const projectFolders = (listed: readonly ImapFolder[]): AccountFolders => {
  const roles = folderRoleOwners(listed)
  const folders = listed.filter(isSelectable).flatMap(imapFolder => {
    const role = roles.get(imapFolder.path)
    const folder = _parseImapFolder(folderProjection(imapFolder, role))
    if (!folder) return []
    return role ? folder : { ...folder, wellKnownName: null, type: 'user' as const }
  })
  return splitByWellKnownName(folders)
}
