import { webOriginsOf } from '#shared/bridge/own-schemes.ts'

type PolicyNeeds = Readonly<{ schemes: readonly string[]; loopbackOrigin: string }>

/**
 * Completes the application's policy. It says which of our own schemes a page may use, and for what; this allows the
 * same for their web addresses. Each page may also connect to the loopback server, which carries its long messages.
 */
export const completePolicy = (policy: string, { schemes, loopbackOrigin }: PolicyNeeds): string => {
  const directives = new Map(
    policy
      .trim()
      .split(/\s*;\s*/)
      .filter(Boolean)
      .map(directive => {
        const [name = '', ...sources] = directive.split(/\s+/)
        return [name, sources]
      }),
  )
  const connections = directives.get('connect-src') ?? directives.get('default-src')
  if (connections) {
    directives.set('connect-src', [...connections.filter(source => source !== "'none'"), loopbackOrigin])
  }
  const withWebForm = (source: string) =>
    schemes.includes(source.slice(0, -1)) ? [source, ...webOriginsOf(source.slice(0, -1))] : [source]
  return [...directives]
    .map(([name, sources]) => [name, ...sources.flatMap(withWebForm)].join(' '))
    .join('; ')
}
