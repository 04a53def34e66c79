// Remembers what happens only once, also after a restart or a new sign-in: the dialog that opens by itself, and the
// banner that the user has dismissed.

import type { PromotionVariant } from './campaign-snapshot.ts'
import { readStored, storageKey, writeStored } from './campaign-storage.ts'

export type AutomaticSource = 'auto' | 'auto_capped' | 'auto_inviter'

type Standing = Readonly<{
  dorovId: string
  /** The revision of the campaign's terms: new terms open the dialog again. */
  revision: string
  variant: PromotionVariant
  capReached: boolean
}>

const isSet = (key: string): boolean => readStored(key) !== null
const set = (key: string): boolean => writeStored(key, '1')

/**
 * Returns why the dialog opens by itself now, or null: for the first variant, when the credits are used up, and when
 * the user can invite others. What cannot be remembered does not open, or it would come again and again.
 */
export const consumeOpening = ({
  dorovId,
  revision,
  variant,
  capReached,
}: Standing): AutomaticSource | null => {
  const general = storageKey('modal', revision, dorovId)
  const capped = storageKey('modal', 'capped', revision, dorovId)
  const inviter = storageKey('modal', 'inviter', revision, dorovId)
  const open = (source: AutomaticSource, keys: readonly string[]) => (keys.every(set) ? source : null)

  if (variant === 'inviter' && !isSet(inviter))
    return open('auto_inviter', capReached ? [inviter, general, capped] : [inviter, general])
  if (capReached) return isSet(capped) ? null : open('auto_capped', [capped, general])
  return isSet(general) ? null : open('auto', [general])
}

/** The key contains the end of the campaign, so that a prolonged or new one shows its banner again. */
const dismissalKey = (dorovId: string, endsAt: string): string => storageKey('dismissed', endsAt, dorovId)

export const isBannerDismissed = (dorovId: string, endsAt: string): boolean =>
  isSet(dismissalKey(dorovId, endsAt))

export const rememberDismissal = (dorovId: string, endsAt: string): void =>
  void set(dismissalKey(dorovId, endsAt))
