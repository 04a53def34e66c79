import type { EmailRow, WindowCursor } from '#shared/types/email.ts'

/** A row's place in its list. Null without a row, and for one whose date cannot be read. */
export const cursorOf = (
  email: Pick<EmailRow, 'id' | 'date' | 'listSortTs'> | undefined,
): WindowCursor | null => {
  if (!email) return null
  const ts = email.listSortTs ?? Date.parse(email.date)
  return Number.isFinite(ts) ? { ts, id: email.id } : null
}
