// Builds what the windows show: the UI and the scripts that run beside its pages. Does nothing when
// nothing has changed since the last time.

import { createHash } from 'node:crypto'
import {
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'

const root = join(import.meta.dirname, '../..')
const buildFolder = join(root, 'build')
const stampFile = join(buildFolder, 'built-from.txt')
const results = ['ui', 'bridge']

const HOUR_MS = 3_600_000

/** A page loads many of its parts only when it needs them, and then asks for those of the build that it began with. */
const keepPartsOfRunningPages = staging => {
  const [former, next] = [buildFolder, staging].map(folder => join(folder, 'ui/assets'))
  if (!existsSync(former)) return
  for (const name of readdirSync(former)) {
    const isRecent = Date.now() - statSync(join(former, name)).mtimeMs < HOUR_MS
    if (isRecent && !existsSync(join(next, name)))
      cpSync(join(former, name), join(next, name), { preserveTimestamps: true })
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
  // The tests build too, and their own value would give the slow form that explains mistakes.
  process.env.NODE_ENV = 'production'
  const { build } = await import('vite')
  const { bridgeScript, default: uiConfig } = await import('../../vite.config.ts')
  mkdirSync(buildFolder, { recursive: true })
  // Built beside and then moved, so that an application that is running never finds half of it.
  const staging = mkdtempSync(join(buildFolder, 'staging-'))
  const buildInto = (name, config) =>
    build({
      ...config,
      configFile: false,
      logLevel: 'warn',
      build: { ...config.build, outDir: join(staging, name) },
    })
  try {
    await buildInto('ui', uiConfig)
    for (const script of globSync('src/bridge/*-bridge.ts', { cwd: root })) {
      await buildInto('bridge', bridgeScript(basename(script, '.ts')))
    }
    keepPartsOfRunningPages(staging)
    for (const name of results) {
      rmSync(join(buildFolder, name), { recursive: true, force: true })
      renameSync(join(staging, name), join(buildFolder, name))
    }
    writeFileSync(stampFile, fingerprint)
  } finally {
    rmSync(staging, { recursive: true, force: true })
  }
}
