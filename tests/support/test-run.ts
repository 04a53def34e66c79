// Starts what all tests of a run share before the first test, and ends it after the last.

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { FAILURES_FOLDER } from './app/failure-evidence.ts'
import { type Certificates, createCertificates } from './mail-servers/certificates.ts'
import { type ImapServer, startDovecot } from './mail-servers/dovecot.ts'

declare module 'vitest' {
  interface ProvidedContext {
    certificates: Certificates
    imapServer: ImapServer
  }
}

export default async ({ provide }: TestProject): Promise<() => Promise<void>> => {
  rmSync(FAILURES_FOLDER, { recursive: true, force: true })
  const folder = mkdtempSync(join(tmpdir(), 'vedovud-run-'))
  // Programs under test also use this folder, so that nothing is left when they are killed.
  process.env.TMPDIR = join(folder, 'tmp')
  mkdirSync(process.env.TMPDIR)
  // Shares the compiled code between all processes and threads of the run.
  process.env.NODE_COMPILE_CACHE = join(folder, 'compile-cache')
  const certificates = createCertificates(join(folder, 'certificates'))
  const { close, ...imapServer } = await startDovecot(folder, certificates)
  provide('certificates', certificates)
  provide('imapServer', imapServer)
  return async () => {
    await close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
