import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { messageOf } from '#shared/outside-values.ts'

export type AuthorityStore = Readonly<{
  read(kind: 'default' | 'system'): readonly string[]
  replaceDefault(authorities: readonly string[]): void
}>

export type TrustOutcome = Readonly<{
  result: 'merged' | 'no_base_certs' | 'no_system_certs' | 'failed'
  baseCount: number
  systemCount: number
  mergedCount: number
  durationMs: number
  reason?: string
}>

const runtimeStore: AuthorityStore = { read: getCACertificates, replaceDefault: setDefaultCACertificates }

/**
 * Makes every later TLS connection of this thread trust the machine's authorities in addition to the built-in ones.
 * Reads the system's list only once in a process: an authority that is installed later is trusted from the next start.
 */
export const trustSystemAuthorities = (store: AuthorityStore = runtimeStore): TrustOutcome => {
  const start = performance.now()
  const counts = { baseCount: 0, systemCount: 0, mergedCount: 0 }
  const outcome = (result: TrustOutcome['result'], reason?: string): TrustOutcome => ({
    result,
    ...counts,
    durationMs: Math.round(performance.now() - start),
    ...(reason === undefined ? {} : { reason }),
  })
  try {
    const base = store.read('default')
    const system = store.read('system')
    counts.baseCount = base.length
    counts.systemCount = system.length
    if (base.length === 0) return outcome('no_base_certs')
    if (system.length === 0) return outcome('no_system_certs')
    const merged = [...new Set([...base, ...system])]
    store.replaceDefault(merged)
    counts.mergedCount = merged.length
    return outcome('merged')
  } catch (error) {
    return outcome('failed', messageOf(error))
  }
}
