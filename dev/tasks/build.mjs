// Builds what the windows show. Does nothing when nothing has changed since the last time.

import { createHash } from 'node:crypto'
import {
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'

const root = join(import.meta.dirname, '../..')
const buildFolder = join(root, 'build')
const stampFile = join(buildFolder, 'built-from.txt')
const results = ['ui', 'bridge']

const HOUR_MS = 3_600_000

/**
 * File by file: an application that starts meanwhile finds each of them, also when several builds end together. A page
 * loads many of its parts only when it needs them, so those of earlier builds stay for a while, and the new ones are there
 * before the page that names them.
 */
const install = staging => {
  const isPart = file => file.startsWith(join('ui', 'assets'))
  const files = globSync('*/**/*.*', { cwd: staging }).sort((a, b) => isPart(b) - isPart(a))
  for (const file of files) {
    mkdirSync(dirname(join(buildFolder, file)), { recursive: true })
    renameSync(join(staging, file), join(buildFolder, file))
  }
  for (const file of globSync(`{${results}}/**/*.*`, { cwd: buildFolder })) {
    const path = join(buildFolder, file)
    const writtenAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (!files.includes(file) && Date.now() - writtenAt > HOUR_MS) rmSync(path, { force: true })
  }
}

const fingerprintOfSources = () => {
  const hash = createHash('sha256')
  const patterns = [
    'src/{renderer,bridge,locales}/**/*.*',
    'shared/**/*.ts',
    'vite.config.ts',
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
  mkdirSync(buildFolder, { recursive: true })
  const staging = mkdtempSync(join(buildFolder, 'staging-'))
  try {
    await buildPages(staging)
    install(staging)
    writeFileSync(stampFile, fingerprint)
  } finally {
    rmSync(staging, { recursive: true, force: true })
  }
}
