import { createHash } from 'node:crypto'
import { randomText } from './http/random-text.ts'

/**
 * A code comes back from a provider's page. A token can only be redeemed with the verifier of its challenge.
 */
export type GrantTerms = Readonly<{ kind: 'code' } | { kind: 'token'; challenge: string | null }>

export type ShownGrant = Readonly<
  { kind: 'code'; secret: string } | { kind: 'token'; secret: string; verifier: string | null }
>

type Grant = Readonly<{ terms: GrantTerms; pageId: string; expiresAt: number }>

const LIFE_MS = 5 * 60_000

/**
 * The codes and tokens that the sign-in pages have issued for one user. Each opens one session and expires
 * soon.
 */
class SignInGrants {
  readonly #open = new Map<string, Grant>()
  readonly #succeededPages = new Set<string>()

  issue(terms: GrantTerms = { kind: 'code' }, pageId = ''): string {
    const now = Date.now()
    for (const [secret, { expiresAt }] of this.#open) if (expiresAt < now) this.#open.delete(secret)
    const secret = randomText()
    this.#open.set(secret, { terms, pageId, expiresAt: now + LIFE_MS })
    return secret
  }

  /** Checks and removes the grant. A failed attempt uses it up too. */
  redeem(shown: ShownGrant): boolean {
    const grant = this.#open.get(shown.secret)
    this.#open.delete(shown.secret)
    if (!grant || grant.expiresAt < Date.now() || !meetsTerms(shown, grant.terms)) return false
    this.#succeededPages.add(grant.pageId)
    return true
  }

  hasSucceeded(pageId: string): boolean {
    return this.#succeededPages.has(pageId)
  }
}

/** A token without a challenge is never accepted: anybody could have fetched it and sent it in a link. */
const meetsTerms = (shown: ShownGrant, terms: GrantTerms): boolean => {
  if (terms.kind === 'code') return shown.kind === 'code'
  if (shown.kind !== 'token' || !shown.verifier) return false
  return terms.challenge === challengeOf(shown.verifier)
}

/** The challenge method S256 of RFC 7636. */
export const challengeOf = (verifier: string): string =>
  createHash('sha256').update(verifier).digest('base64url')

export const signInGrants = (): SignInGrants => new SignInGrants()
