import { createHash, randomBytes } from 'node:crypto'

export type Pkce = Readonly<{ verifier: string; challenge: string }>

/** The verifier stays here; who shows it later is the one who asked with the challenge (RFC 7636, S256). */
export const createPkce = (): Pkce => {
  const verifier = randomBytes(32).toString('base64url')
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') }
}
