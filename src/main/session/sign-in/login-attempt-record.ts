// Stores a sign-in, so that it can finish although the application has ended while the user was in the browser.

import { getLogger } from '#main/foundation/logger.ts'
import { parseRecord } from '#shared/outside-values.ts'
import type { KeychainStorage } from '../stored/encrypted-file.ts'

/** The backend's tokens are valid half as long, so an older verifier is useless. */
export const ATTEMPT_LIFE_MS = 10 * 60_000

const log = getLogger('main')

export const saveVerifier = (file: KeychainStorage, verifier: string): void =>
  void file.save(JSON.stringify({ verifier, createdAt: Date.now() }))

/** Returns the verifier of an attempt that can still succeed. Deletes any other. */
export const loadVerifier = (file: KeychainStorage): string | undefined => {
  const text = file.load()
  if (text === undefined) return undefined
  const { verifier, createdAt } = parseRecord(text) ?? {}
  const isFresh = typeof createdAt === 'number' && Date.now() - createdAt <= ATTEMPT_LIFE_MS
  if (typeof verifier === 'string' && verifier && isFresh) return verifier
  log.info('[Auth] Deleted a login attempt that is too old or unreadable')
  file.delete()
  return undefined
}
