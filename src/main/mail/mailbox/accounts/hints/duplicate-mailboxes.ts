// Finds one Outlook mailbox that is connected under two names. Its folder ids belong to it alone, so two accounts that
// share them are the same. Gmail's ids are the same everywhere and prove nothing.

import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { Account } from '#shared/types/account.ts'
import type { MailboxContext } from '../../mailbox-context.ts'

const MIN_MATCHING_FOLDERS = 2

/** Reports each pair once, and changes nothing. */
export const _detectDuplicateMailboxes = (
  { hints, log }: MailboxContext,
  accounts: readonly Account[],
): void => {
  const claimants = new Map<string, string>()
  for (const { id, platform, isShared, folders } of accounts) {
    if (canonicalPlatform(platform) !== 'outlook' || isShared) continue
    const marks = flattenAccountFolders(folders)
      .filter(folder => folder.wellKnownName && folder.id)
      .map(folder => `${folder.wellKnownName}:${folder.id}`)
      .sort()
    if (marks.length < MIN_MATCHING_FOLDERS) continue
    const claimant = claimants.getOrInsert(marks.join('|'), id)
    const pair = [claimant, id].sort().join('|')
    if (claimant === id || hints.reportedDuplicatePairs.has(pair)) continue
    hints.reportedDuplicatePairs.add(pair)
    log.warn('duplicate_mailbox_detected platform:outlook', {
      accountA: claimant,
      accountB: id,
      foldersMatched: marks.length,
    })
    trackEvent('account_duplicate_mailbox_detected', {
      platform: 'outlook',
      account_a: shortHash(claimant),
      account_b: shortHash(id),
      folders_matched: marks.length,
    })
  }
}
