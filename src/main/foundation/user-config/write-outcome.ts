import type { ConfigWriteOutcome } from '#shared/types/user-config.ts'

export const WRITE_OK: ConfigWriteOutcome = { ok: true }

/** The result of a setter that had nothing to write. */
export const skipWrite = (): Promise<ConfigWriteOutcome> => Promise.resolve(WRITE_OK)
