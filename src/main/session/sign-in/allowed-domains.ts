import { listOf } from '#shared/outside-values.ts'

const DOMAIN = /^(?=.*\.)[a-z\d.-]{1,253}$/

/** Domains that a server or a link names, in the one form in which they travel on: joined by commas, each once. */
export const normalizeAllowedDomains = (domains: unknown): string | undefined => {
  const named = typeof domains === 'string' ? domains.split(',') : listOf(domains as readonly unknown[])
  const known = named
    .filter(domain => typeof domain === 'string')
    .map(domain => domain.trim().toLowerCase())
    .filter(domain => DOMAIN.test(domain))
  return [...new Set(known)].join(',') || undefined
}
