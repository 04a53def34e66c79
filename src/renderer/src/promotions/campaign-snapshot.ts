// Keeps what was last known of the campaign, so that it shows at once after a start, also without a network.

import { parseJson } from '#shared/outside-values.ts'
import { finiteNumber, omitUndefined, recordOf, wireBoolean, wordOf } from '#shared/read-fields.ts'
import { readStored, removeStored, storageKey, writeStored } from './campaign-storage.ts'

/** What the user sees of the campaign: a benefit of their own in one of three forms, or the offer to invite others. */
export type PromotionVariant = (typeof VARIANTS)[number]

export type CampaignSnapshot = Readonly<{
  campaignId: string
  variant: PromotionVariant
  /** The end of the campaign in ISO 8601. Empty when the backend did not give one. */
  endsAt: string
  capReached?: boolean | undefined
  /** The limit of free credits. */
  usageLimit?: number | undefined
  rewardPerInvite?: number | undefined
  acceptedInvites?: number | undefined
  invitableRemaining?: number | undefined
  /** No invitation is left. */
  inviterCompleted?: boolean | undefined
}>

const VARIANTS = ['free', 'paid', 'invitee', 'inviter'] as const

const keyOf = (dorovId: string): string => storageKey('snapshot', dorovId)

/** Returns the snapshot, or null when there is none that still holds. */
export const readSnapshot = (dorovId: string): CampaignSnapshot | null => {
  const text = readStored(keyOf(dorovId))
  if (text === null) return null
  const stored = parseJson(text)
  // The next answer of the backend replaces a text that is no JSON.
  if (stored === null && text !== 'null') return null
  const snapshot = toSnapshot(stored)
  if (snapshot && Date.parse(snapshot.endsAt) > Date.now()) return snapshot
  removeSnapshot(dorovId)
  return null
}

export const writeSnapshot = (dorovId: string, snapshot: CampaignSnapshot): void =>
  void writeStored(keyOf(dorovId), JSON.stringify(snapshot))

export const removeSnapshot = (dorovId: string): void => removeStored(keyOf(dorovId))

const toSnapshot = (stored: unknown): CampaignSnapshot | null => {
  const { campaignId, endsAt, ...fields } = recordOf(stored)
  const variant = wordOf(VARIANTS, fields.variant)
  if (typeof campaignId !== 'string' || typeof endsAt !== 'string' || !variant) return null
  const reward = finiteNumber(fields.rewardPerInvite)
  return omitUndefined({
    campaignId,
    variant,
    endsAt,
    capReached: wireBoolean(fields.capReached),
    usageLimit: finiteNumber(fields.usageLimit),
    rewardPerInvite: reward !== undefined && reward > 0 ? reward : undefined,
    acceptedInvites: wholeFrom(0, fields.acceptedInvites),
    invitableRemaining: wholeFrom(1, fields.invitableRemaining),
    inviterCompleted: wireBoolean(fields.inviterCompleted),
  })
}

const wholeFrom = (least: number, value: unknown): number | undefined =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= least ? value : undefined
