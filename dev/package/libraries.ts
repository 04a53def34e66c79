// Finds the libraries that Node needs at run time. Most dependencies are only used by the pages and are built
// into them.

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
  /** The path inside the project, such as "node_modules/ws". */
  path: string
  manifest: Manifest
}>

/**
 * Matches static imports, also over several lines, and `import('…')`. Imports of types are left out, because
 * Node never sees them.
 */
const IMPORTS =
  /^(?:import|export)\s(?!type\b)[^'"`;]*?\bfrom '([^'.#][^']*)'|^import '([^'.#][^']*)'|(?<!typeof |[.\w])import\('([^'.#][^']*)'\)/gm

const readManifest = (folder: string): Manifest =>
  JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))

const packageOf = (name: string): string => name.split('/', name.startsWith('@') ? 2 : 1).join('/')

export const findImports = (source: string): readonly string[] =>
  [...source.matchAll(IMPORTS)]
    .map(([, from, effect, late]) => packageOf(from ?? effect ?? late ?? ''))
    .filter(name => !name.startsWith('node:'))

/**
 * Finds the named libraries and all of their own dependencies. Optional ones are only installed if they fit
 * this system.
 */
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

/** Finds a library as Node does: beside the importing one, then in the folders above. */
const locate = (root: string, name: string, from: string): string | undefined => {
  for (let folder = from; ; folder = dirname(folder)) {
    const path = join(folder, 'node_modules', name)
    if (existsSync(join(root, path, 'package.json'))) return path
    if (folder === '' || folder === '.') return undefined
  }
}
