/*
 * Checks how the machine's authorities are added to the built-in ones. The first test asks a local
 * HTTPS server from a fresh process, before and after its authority is in the system's list. The
 * second passes a store of its own to `trustSystemAuthorities` and compares the outcome and the
 * installed list.
 */
import { execFile } from 'node:child_process'
import { copyFileSync, mkdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { createCertificates } from '#tests/support/mail-servers/certificates.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { trustSystemAuthorities } from './certificates.ts'

/**
 * Each question needs a new process, because the system's list is read only once in each. The
 * program prints the outcome of the merge, then the server's answer or the code of the TLS error.
 */
const ask = async (port: number, systemAuthorities: string) => {
  const program = `
    import { fetch } from 'undici'
    const { trustSystemAuthorities } = await import(${JSON.stringify(import.meta.resolve('./certificates.ts'))})
    const { result } = trustSystemAuthorities()
    const answer = await fetch('https://localhost:${port}').then(
      answer => answer.text(),
      error => error.cause.code,
    )
    console.log(result + ' ' + answer)`
  // These variables replace the machine's own list with the given file, so the result does not
  // depend on what is installed there.
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', program], {
    env: { PATH: process.env.PATH, SSL_CERT_FILE: systemAuthorities, SSL_CERT_DIR: '/nowhere' },
  })
  return stdout.trim()
}

test('a server of a private authority is refused until the machine trusts that authority', async () => {
  const folder = temporaryFolder()
  const ours = createCertificates(join(folder, 'ours'))
  const other = createCertificates(join(folder, 'other'))
  const tls = { cert: readFileSync(ours.certificate), key: readFileSync(ours.key) }
  const server = createServer(tls, (_request, response) => response.end('hello')).listen(0, '127.0.0.1')
  afterUse(() => server.close())
  await new Promise(done => server.once('listening', done))
  const { port } = server.address() as AddressInfo

  mkdirSync(join(folder, 'system'))
  const installed = join(folder, 'system', 'authorities.pem')
  // An unrelated authority keeps the list from being empty. The merge therefore succeeds, and the
  // refusal is due to the missing authority alone.
  copyFileSync(other.authority, installed)
  expect(await ask(port, installed)).toBe('merged UNABLE_TO_VERIFY_LEAF_SIGNATURE')
  copyFileSync(ours.authority, installed)
  expect(await ask(port, installed)).toBe('merged hello')
})

test('keeps the trusted authorities when one of the lists is empty or cannot be read', () => {
  // `installed` stays undefined unless the default list is replaced. The duration differs between
  // runs, so it is set to 0.
  const trust = (base: string[], system: string[] | Error) => {
    let installed: readonly string[] | undefined
    const outcome = trustSystemAuthorities({
      read: kind => {
        if (kind === 'default') return base
        if (system instanceof Error) throw system
        return system
      },
      replaceDefault: authorities => {
        installed = authorities
      },
    })
    return { installed, ...outcome, durationMs: 0 }
  }
  const nothing = { installed: undefined, baseCount: 0, systemCount: 0, mergedCount: 0, durationMs: 0 }
  // The system's list counts 3 with its duplicate; the merged one also has 3, since `b` and `c`
  // are kept once.
  expect(trust(['a', 'b'], ['b', 'c', 'c'])).toEqual({
    ...nothing,
    installed: ['a', 'b', 'c'],
    result: 'merged',
    baseCount: 2,
    systemCount: 3,
    mergedCount: 3,
  })
  expect(trust([], ['b'])).toEqual({ ...nothing, result: 'no_base_certs', systemCount: 1 })
  expect(trust(['a'], [])).toEqual({ ...nothing, result: 'no_system_certs', baseCount: 1 })
  // The error comes before either count is set, so even the base list that was read counts 0.
  expect(trust(['a'], new Error('locked'))).toEqual({ ...nothing, result: 'failed', reason: 'locked' })
})
