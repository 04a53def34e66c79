import { filledText } from '#shared/read-fields.ts'
import type { EmailRow } from '#shared/types/email.ts'

/** The fields by which the cached and the server's copy of a message are compared. */
export type ReconcilableFields = Readonly<{
  unread: 0 | 1
  is_starred: 0 | 1
  provider_category: string | null
  unified_category: string | null
}>

const toBit = (value: unknown): 0 | 1 => (value ? 1 : 0)

export const extractReconcilableFields = (
  message: Readonly<Partial<Pick<EmailRow, 'unread' | 'isStarred' | 'providerCategory' | 'unifiedCategory'>>>,
): ReconcilableFields => ({
  unread: toBit(message.unread),
  is_starred: toBit(message.isStarred),
  provider_category: filledText(message.providerCategory) ?? null,
  unified_category: filledText(message.unifiedCategory) ?? null,
})
