import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** PEM files. Programs that should trust the test servers get `authority`. */
export type Certificates = Readonly<{ authority: string; certificate: string; key: string }>

const NEW_KEY = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-noenc', '-days', '30']

/** Creates a certificate authority, and a certificate for `localhost`, `mail.localhost` and 127.0.0.1. */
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
    ...['-addext', 'subjectAltName=DNS:localhost,DNS:mail.localhost,IP:127.0.0.1'],
    ...['-addext', 'basicConstraints=CA:FALSE'],
  )
  // Readable for all, because the mail server runs as another user.
  chmodSync(files.key, 0o644)
  return files
}

/** Creates another server certificate of the same authority. With `days: 0` it has already expired. */
export const issueCertificate = (
  { authority }: Certificates,
  folder: string,
  { host, days }: Readonly<{ host: string; days: number }>,
): Certificates => {
  const files = { authority, certificate: join(folder, 'server.pem'), key: join(folder, 'server.key') }
  const subject = ['-subj', `/CN=${host}`, '-addext', `subjectAltName=DNS:${host}`]
  const input = execFileSync('openssl', ['req', '-new', ...NEW_KEY, ...subject, '-keyout', files.key], {
    stdio: 'pipe',
  })
  const signer = ['-CA', authority, '-CAkey', join(dirname(authority), 'authority.key')]
  const content = ['-days', `${days}`, '-copy_extensions', 'copy', '-out', files.certificate]
  execFileSync('openssl', ['x509', '-req', ...signer, ...content], { input, stdio: 'pipe' })
  return files
}
