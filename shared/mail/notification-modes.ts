import type { EmailRow } from '#shared/types/email.ts'
import { canonicalPlatform, providerKindFromAccountId } from './account-ids.ts'

const MODES = [
  'all',
  'primary',
  'primary_only',
  'high_priority_only',
  'focused_only',
  'vedovud_needs_you',
  'vedovud_important',
  'none',
] as const

/** Decides which new mail raises a notification. */
export type MailNotificationMode = (typeof MODES)[number]

export const isMailNotificationMode = (value: unknown): value is MailNotificationMode =>
  MODES.some(mode => mode === value)

/** Whether the assistant has to classify each arrival before the mode can decide. */
export const isCategoryNotificationMode = (
  value: unknown,
): value is 'vedovud_needs_you' | 'vedovud_important' =>
  value === 'vedovud_needs_you' || value === 'vedovud_important'

/** The assistant's categories for which these modes notify. */
const NOTIFIED_CATEGORIES = {
  vedovud_needs_you: ['needs_you'],
  vedovud_important: ['needs_you', 'upcoming'],
} as const

/** Returns false for every mode that leaves the choice to the provider's categories. */
export const shouldNotifyCategory = (mode: unknown, category: string): boolean =>
  isCategoryNotificationMode(mode) && NOTIFIED_CATEGORIES[mode].some(notified => notified === category)

type Arrival = Pick<EmailRow, 'accountId'> &
  Partial<Pick<EmailRow, 'platform' | 'labelIds' | 'labels' | 'providerCategory'>>

/**
 * Whether the provider's own categories let a message notify. A mode of another provider lets everything
 * pass.
 */
export const passesProviderNotificationMode = (mode: MailNotificationMode, email: Arrival): boolean => {
  if (mode === 'none') return false
  const provider = canonicalPlatform(email.platform) ?? providerKindFromAccountId(email.accountId)
  const category = email.providerCategory?.toLowerCase() ?? ''
  if (provider === 'outlook' && (mode === 'primary' || mode === 'focused_only'))
    return category === '' || category === 'focused'
  if (provider !== 'gmail') return true
  const labels = [...(email.labelIds ?? []), ...(email.labels ?? [])]
  const isImportant = labels.includes('IMPORTANT')
  if (mode === 'high_priority_only') return isImportant || labels.length === 0
  if (mode !== 'primary' && mode !== 'primary_only') return true
  return (mode === 'primary' && isImportant) || category === '' || category === 'primary'
}
