import type { EmailRow, WindowCursor } from '#shared/types/email.ts'

/** Returns a row's place in its list, or null without a row or a readable date. */
export const cursorOf = (
  email: Pick<EmailRow, 'id' | 'date' | 'listSortTs'> | undefined,
): WindowCursor | null => {
  if (!email) return null
  const ts = email.listSortTs ?? Date.parse(email.date)
  return Number.isFinite(ts) ? { ts, id: email.id } : null
}
