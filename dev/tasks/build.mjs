// Builds the pages of the application, unless nothing has changed since the last build.

import { createHash } from 'node:crypto'
import {
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'

const root = join(import.meta.dirname, '../..')
const buildFolder = join(root, 'build')
const stampFile = join(buildFolder, 'built-from.txt')
const results = ['ui', 'bridge']

/**
 * Hashes path, size and modification time instead of contents, so a touched file causes a build
 * even if its text is the same. Sorting keeps the hash independent of the order in which files are
 * found.
 */
const fingerprintOfSources = () => {
  const hash = createHash('sha256')
  const patterns = [
    'src/{renderer,bridge,locales}/**/*.*',
    'shared/**/*.ts',
    'vite.config.ts',
    'dev/tasks/{build-pages,mobile-app-stores}.ts',
    'package-lock.json',
  ]
  for (const file of globSync(patterns, { cwd: root }).sort()) {
    const { size, mtimeMs } = statSync(join(root, file))
    hash.update(`${file} ${size} ${mtimeMs}\n`)
  }
  return hash.digest('hex')
}

const fingerprint = fingerprintOfSources()
const isBuilt =
  results.every(name => existsSync(join(buildFolder, name))) &&
  existsSync(stampFile) &&
  readFileSync(stampFile, 'utf8') === fingerprint

if (!isBuilt) {
  const { buildPages } = await import('./build-pages.ts')
  const { installBuild } = await import('./install-build.ts')
  mkdirSync(buildFolder, { recursive: true })
  // The pages are built aside, so a failed build neither reaches `installBuild` nor updates the
  // stamp.
  const staging = mkdtempSync(join(buildFolder, 'staging-'))
  try {
    await buildPages(staging)
    installBuild(staging, buildFolder)
    // Written last, with the fingerprint from before the build: a source edited meanwhile no
    // longer matches, and the next run builds again.
    writeFileSync(stampFile, fingerprint)
  } finally {
    rmSync(staging, { recursive: true, force: true })
  }
}
