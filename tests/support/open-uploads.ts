/*
 * Prepares what an upload of logs needs: a backend, a session, a folder with one log and an
 * environment that points at the backend's port. Tracked events are collected instead of sent.
 * Afterwards a test can look at both ends, at the archives left in the temporary folder and at the
 * files in the stored archive.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { unzipSync } from 'fflate'
import { findStoredFile, readFileBytes } from '#local-backend/mail/files.ts'
import { sessions } from '#local-backend/sessions.ts'
import { EnvProvider } from '#main/foundation/env-provider.ts'
import { createLoginEndpoints } from '#main/foundation/login-endpoints.ts'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { afterUse } from './after-use.ts'
import { startBackend } from './local-backend.ts'
import { temporaryFolder } from './temporary-folder.ts'

/** Opens the upload of logs, with one log and a backend that stores it. */
export const openUploads = async () => {
  const backend = await startBackend()
  const folder = temporaryFolder()
  // Copies the real facts and replaces only the two folders, so the logs of the machine stay out
  // of the test.
  const facts = { ...appFacts, logsFolder: join(folder, 'logs'), temporaryFolder: join(folder, 'tmp') }
  // The folders must exist before the log is written and before `leftovers` lists the second one.
  for (const path of [facts.logsFolder, facts.temporaryFolder]) mkdirSync(path)
  writeFileSync(join(facts.logsFolder, 'app.log'), 'what happened')
  const tracked: [name: string, properties?: Readonly<Record<string, unknown>>][] = []
  setTracker({ track: (...event) => void tracked.push(event) })
  // The tracker belongs to the module and not to this call, so it would otherwise go on collecting
  // events from later tests.
  afterUse(() => setTracker(undefined))

  const launch = { variables: { APP_ENV: 'localhost' }, facts }
  return {
    backend,
    environment: new EnvProvider(createLoginEndpoints(backend.port), launch),
    session: backend.store.of(sessions).open(),
    tracked,
    /** Returns the archives that are still on the disk. */
    leftovers: () => readdirSync(facts.temporaryFolder),
    temporaryFolder: facts.temporaryFolder,
    /** Returns the files of the archive that the blob store has under this path. */
    async readArchive(blobPath = ''): Promise<Readonly<Record<string, Uint8Array>>> {
      const file = findStoredFile(backend.store, blobPath)
      // Without a stored file there is nothing to read, so a missing file and missing bytes end in
      // the same error.
      const archive = file && (await readFileBytes(backend.store, file))
      if (!archive) throw new Error(`The blob store has nothing under "${blobPath}"`)
      return unzipSync(archive)
    },
  }
}
