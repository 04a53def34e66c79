import { listOf } from '#shared/outside-values.ts'

const DOMAIN = /^(?=.*\.)[a-z\d.-]{1,253}$/

/** Writes the domains that a server or a link names in one form: separated by commas, each once. */
export const normalizeAllowedDomains = (domains: unknown): string | undefined => {
  const named = typeof domains === 'string' ? domains.split(',') : listOf(domains as readonly unknown[])
  const known = named
    .filter(domain => typeof domain === 'string')
    .map(domain => domain.trim().toLowerCase())
    .filter(domain => DOMAIN.test(domain))
  return [...new Set(known)].join(',') || undefined
}
