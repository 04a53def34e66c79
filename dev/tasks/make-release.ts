// The part of `npm run pack` that needs the project's own Node.

import { createPublicKey } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { createPackageFolder } from '../package/package-folder.ts'
import { createRelease } from '../package/release.ts'
import { buildPages } from './build-pages.ts'

const root = join(import.meta.dirname, '../..')
const releaseFolder = join(root, 'build/release')

const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
const keyFile = process.env.VEDOVUD_SIGNING_KEY_FILE
const signingKey = keyFile ? readFileSync(keyFile, 'utf8') : undefined
/**
 * Derived from the private key, so that the public key in the package always matches the one that
 * signs the release. Without a key file both are undefined.
 */
const updateKey = signingKey && createPublicKey(signingKey).export({ type: 'spki', format: 'pem' }).toString()

rmSync(releaseFolder, { recursive: true, force: true })
mkdirSync(releaseFolder, { recursive: true })
/**
 * Created after the old release is deleted, because it lies inside the release folder and would
 * vanish with it.
 */
const staging = mkdtempSync(join(releaseFolder, 'staging-'))
try {
  // The pages are built anew, because the folder of `npm start` also contains parts of earlier builds.
  const pagesFolder = join(staging, 'pages')
  await buildPages(pagesFolder)
  const folder = join(staging, `vedovud-${version}`)
  await createPackageFolder({ folder, pagesFolder, version, updateKey })
  const { archive, feed, size } = await createRelease(folder, releaseFolder, version, signingKey)
  // The size is divided by a decimal million: 81,260,000 is printed as 81.3 MB.
  console.log(`${archive} (${(size / 1e6).toFixed(1)} MB)\n${feed}`)
  if (!signingKey)
    console.log(
      'Not signed, so no application updates to it, and it never updates itself. To sign it, set VEDOVUD_SIGNING_KEY_FILE.',
    )
} finally {
  // Also runs when a step above throws, so that half-built folders do not stay beside the release.
  rmSync(staging, { recursive: true, force: true })
}
