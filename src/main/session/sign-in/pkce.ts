import { createHash, randomBytes } from 'node:crypto'

export type Pkce = Readonly<{ verifier: string; challenge: string }>

/**
 * Creates a secret verifier and its challenge (RFC 7636, S256). The challenge is sent first; the verifier proves later
 * that the same application asks.
 */
export const createPkce = (): Pkce => {
  const verifier = randomBytes(32).toString('base64url')
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') }
}
