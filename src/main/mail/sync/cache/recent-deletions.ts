import { isRecent } from '#main/foundation/clock.ts'

const REMEMBERED_MS = 60_000

/**
 * Remembers which messages this device has just deleted. A page that was already on its way must not bring them back.
 */
export const createRecentDeletions = (now: () => number) => {
  const deletedAt = new Map<string, number>()
  const has = (emailId: string): boolean =>
    isRecent(deletedAt.get(emailId) ?? -Infinity, now(), REMEMBERED_MS)
  return {
    has,

    add(emailId: string): void {
      for (const id of deletedAt.keys()) if (!has(id)) deletedAt.delete(id)
      deletedAt.set(emailId, now())
    },

    forget: (emailId: string): void => void deletedAt.delete(emailId),

    filter: <Email extends Readonly<{ id?: string }>>(emails: readonly Email[]): readonly Email[] =>
      emails.filter(({ id }) => !id || !has(id)),

    clear: (): void => deletedAt.clear(),
  }
}
