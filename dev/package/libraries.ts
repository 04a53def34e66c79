// The libraries that Node loads for the given sources. Most dependencies are only for the pages, which are built with them.

import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

type Manifest = Readonly<{
  name: string
  version: string
  license?: string
  author?: string | Readonly<{ name: string }>
  repository?: string | Readonly<{ url: string }>
  dependencies?: Readonly<Record<string, string>>
  optionalDependencies?: Readonly<Record<string, string>>
}>

export type Library = Readonly<{
  /** Below the project's folder, such as "node_modules/ws". */
  path: string
  manifest: Manifest
}>

/** Static imports, also over several lines, and `import('…')`. Types vanish before Node sees them. */
const IMPORTS =
  /^(?:import|export)\s(?!type\b)[^'"`;]*?\bfrom '([^'.#][^']*)'|^import '([^'.#][^']*)'|(?<!typeof |[.\w])import\('([^'.#][^']*)'\)/gm

const readManifest = (folder: string): Manifest =>
  JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))

const packageOf = (name: string): string => name.split('/', name.startsWith('@') ? 2 : 1).join('/')

export const findImports = (source: string): readonly string[] =>
  [...source.matchAll(IMPORTS)]
    .map(([, from, effect, late]) => packageOf(from ?? effect ?? late ?? ''))
    .filter(name => !name.startsWith('node:'))

/** With all that they need themselves. Optional ones are there when they fit this system. */
export const findLibraries = (root: string, names: Iterable<string>): readonly Library[] => {
  const found = new Map<string, Library>()
  const add = (name: string, from: string, isOptional: boolean): void => {
    const path = locate(root, name, from)
    if (!path && isOptional) return
    if (!path) throw new Error(`${name} is not installed, and ${from || 'the application'} needs it`)
    if (found.has(path)) return
    const manifest = readManifest(join(root, path))
    found.set(path, { path, manifest })
    const { dependencies = {}, optionalDependencies = {} } = manifest
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies }))
      add(needed, path, needed in optionalDependencies)
  }
  for (const name of names) add(name, '', false)
  return [...found.values()]
}

/** As Node looks for it: beside the one who asks, then further up. */
const locate = (root: string, name: string, from: string): string | undefined => {
  for (let folder = from; ; folder = dirname(folder)) {
    const path = join(folder, 'node_modules', name)
    if (existsSync(join(root, path, 'package.json'))) return path
    if (folder === '' || folder === '.') return undefined
  }
}
