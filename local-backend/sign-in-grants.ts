import { createHash, randomBytes } from 'node:crypto'

type Grant = Readonly<{ expiresAt: number; challenge: string | null }>

const LIFE_MS = 5 * 60_000

/** Codes and tokens that the sign-in pages hand out. Each opens one session, and soon none any more. */
class SignInGrants {
  readonly #open = new Map<string, Grant>()

  /** With a challenge only for whoever knows the verifier behind it. */
  issue(challenge: string | null = null): string {
    const secret = randomBytes(24).toString('base64url')
    this.#open.set(secret, { expiresAt: Date.now() + LIFE_MS, challenge })
    return secret
  }

  redeem(secret: string, verifier: string | null): boolean {
    const grant = this.#open.get(secret)
    this.#open.delete(secret)
    if (!grant || grant.expiresAt < Date.now()) return false
    const shown = verifier === null ? null : createHash('sha256').update(verifier).digest('base64url')
    return grant.challenge === null || grant.challenge === shown
  }
}

export const signInGrants = (): SignInGrants => new SignInGrants()
