import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'

/** PEM files. Whoever shall trust the servers of the tests is given `authority`. */
export type Certificates = Readonly<{ authority: string; certificate: string; key: string }>

const NEW_KEY = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-noenc', '-days', '30']

/** An authority of our own and its certificate for `localhost` and 127.0.0.1. */
export const createCertificates = (folder: string): Certificates => {
  mkdirSync(folder, { recursive: true })
  const files = {
    authority: join(folder, 'authority.pem'),
    certificate: join(folder, 'server.pem'),
    key: join(folder, 'server.key'),
  }
  const authorityKey = join(folder, 'authority.key')
  const request = (...options: string[]) =>
    execFileSync('openssl', ['req', '-x509', ...NEW_KEY, ...options], { stdio: 'pipe' })
  request(
    ...['-subj', '/CN=Vedovud test authority', '-out', files.authority, '-keyout', authorityKey],
    ...['-addext', 'keyUsage=critical,keyCertSign'],
  )
  request(
    ...['-subj', '/CN=localhost', '-out', files.certificate, '-keyout', files.key],
    ...['-CA', files.authority, '-CAkey', authorityKey],
    ...['-addext', 'subjectAltName=DNS:localhost,IP:127.0.0.1', '-addext', 'basicConstraints=CA:FALSE'],
  )
  // The mail server reads it as a user of its own.
  chmodSync(files.key, 0o644)
  return files
}
