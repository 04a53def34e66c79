type Pending = { text: string; timer: ReturnType<typeof setTimeout> }

const FLUSH_MS = 120

/** Joins the small pieces in which the agent writes a field. Passes on at most one text per field and interval. */
export const createProjectFieldDeltaBuffer = (
  apply: (fieldName: string, text: string) => void,
  flushMs = FLUSH_MS,
) => {
  const pending = new Map<string, Pending>()

  const flushField = (fieldName: string): void => {
    const field = pending.get(fieldName)
    if (!field) return
    pending.delete(fieldName)
    clearTimeout(field.timer)
    apply(fieldName, field.text)
  }

  return {
    push(fieldName: string, text: string): void {
      const field = pending.get(fieldName)
      if (field) field.text += text
      else if (text) pending.set(fieldName, { text, timer: setTimeout(flushField, flushMs, fieldName) })
    },

    flushAll(): void {
      for (const fieldName of [...pending.keys()]) flushField(fieldName)
    },

    /** Drops everything that is waiting. */
    dispose(): void {
      for (const { timer } of pending.values()) clearTimeout(timer)
      pending.clear()
    },
  }
}
