/** Lets pages under this policy also connect to one more origin. */
export const allowConnections = (policy: string, origin: string): string => {
  const directives = policy
    .split(';')
    .map(directive => directive.trim())
    .filter(Boolean)
  const find = (name: string) => directives.find(directive => directive.split(/\s/, 1)[0] === name)
  const present = find('connect-src')
  const fallback = find('default-src')
  if (!present && !fallback) return policy
  const sources = (present ?? fallback ?? '').split(/\s+/).slice(1)
  const extended = ['connect-src', ...sources.filter(source => source !== "'none'"), origin].join(' ')
  return [...directives.filter(directive => directive !== present), extended].join('; ')
}
