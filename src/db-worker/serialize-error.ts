import type { SerializedError } from '#shared/types/db-worker-messages.ts'

/** Names of SQLite's error codes. Callers distinguish a key conflict from a full disk by name. */
const SQLITE_ERROR_NAMES: Readonly<Record<number, string>> = {
  1: 'SQLITE_ERROR',
  3: 'SQLITE_PERM',
  4: 'SQLITE_ABORT',
  5: 'SQLITE_BUSY',
  6: 'SQLITE_LOCKED',
  7: 'SQLITE_NOMEM',
  8: 'SQLITE_READONLY',
  9: 'SQLITE_INTERRUPT',
  10: 'SQLITE_IOERR',
  11: 'SQLITE_CORRUPT',
  13: 'SQLITE_FULL',
  14: 'SQLITE_CANTOPEN',
  17: 'SQLITE_SCHEMA',
  18: 'SQLITE_TOOBIG',
  19: 'SQLITE_CONSTRAINT',
  20: 'SQLITE_MISMATCH',
  21: 'SQLITE_MISUSE',
  25: 'SQLITE_RANGE',
  26: 'SQLITE_NOTADB',
  275: 'SQLITE_CONSTRAINT_CHECK',
  787: 'SQLITE_CONSTRAINT_FOREIGNKEY',
  1299: 'SQLITE_CONSTRAINT_NOTNULL',
  1555: 'SQLITE_CONSTRAINT_PRIMARYKEY',
  1811: 'SQLITE_CONSTRAINT_TRIGGER',
  2067: 'SQLITE_CONSTRAINT_UNIQUE',
}

/**
 * Returns the name of a code. A detailed code that is not listed gets the name of its kind, which is its
 * lowest byte.
 */
const sqliteErrorName = (code: number): string | undefined =>
  SQLITE_ERROR_NAMES[code] ?? SQLITE_ERROR_NAMES[code & 0xff]

const codeOf = ({ code, errcode }: Readonly<{ code?: unknown; errcode?: unknown }>): string | undefined => {
  if (code === 'ERR_SQLITE_ERROR' && typeof errcode === 'number') return sqliteErrorName(errcode) ?? code
  return typeof code === 'string' ? code : undefined
}

export const serializeError = (failure: unknown): SerializedError => {
  const fields =
    typeof failure === 'object' && failure !== null ? (failure as Partial<Record<string, unknown>>) : {}
  const code = codeOf(fields)
  return {
    message: typeof fields.message === 'string' ? fields.message : String(failure),
    name: typeof fields.name === 'string' ? fields.name : 'Error',
    stack: typeof fields.stack === 'string' ? fields.stack : '',
    ...(code === undefined ? {} : { code }),
  }
}
