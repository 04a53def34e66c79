export type Bodies = Readonly<{ htmlBody?: string | null | undefined; textBody?: string | null | undefined }>

/** Remembers the bodies that were written last. Reading one does not keep it longer. */
export const createBodyLru = (capacity: number) => {
  const entries = new Map<string, Bodies>()
  return {
    get: (emailId: string): Bodies | undefined => entries.get(emailId),

    /** Keeps the stored HTML or text where the new body lacks it. A body with neither deletes the entry. */
    set(emailId: string, { htmlBody, textBody }: Bodies): void {
      const old = entries.get(emailId)
      entries.delete(emailId)
      if (!htmlBody && !textBody) return
      entries.set(emailId, { htmlBody: htmlBody || old?.htmlBody, textBody: textBody || old?.textBody })
      for (const oldestId of entries.keys()) {
        if (entries.size <= capacity) break
        entries.delete(oldestId)
      }
    },

    delete: (emailId: string): void => void entries.delete(emailId),

    clear: (): void => entries.clear(),
  }
}
