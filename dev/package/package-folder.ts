// Creates the folder that users unpack: the application with its own Node, without anything that only
// developers need.

import { constants, cpSync, globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { findImports, findLibraries, type Library } from './libraries.ts'
import { bundleMainProcess } from './main-process.ts'
import { STANDARD_LICENCES } from './standard-licences.ts'

export type PackageOptions = Readonly<{
  /** The folder to create, with `node`, `install`, `vedovud` and `app/` in it. */
  folder: string
  /** The folder with the built pages and the scripts that run beside them. */
  pagesFolder: string
  version: string
  /** The public key for updates in PEM form. Without one, the application never updates itself. */
  updateKey?: string | undefined
}>

const root = join(import.meta.dirname, '../..')

const SOURCES = [
  'src/{main,platform,db-worker,launcher,locales}/**/*.*',
  'shared/**/*.*',
  'local-backend/**/*.*',
  'resources/**/*.*',
]
const ONLY_FOR_DEVELOPERS = /\.test\.ts$|(^|\/)README\.md$|\/fixtures\//
/** Source maps and TypeScript files of libraries, which Node does not run. */
const UNUSED_IN_LIBRARIES = /\.map$|\.[cm]?ts$/
const UNUSED_FOLDERS = ['test', 'tests', 'example', 'examples', 'node_modules']
const LICENCE_FILE = /^(?:licen[cs]e|copying|notice|third.party)/i

const copy = (from: string, to: string, isWanted: (path: string) => boolean = () => true): void =>
  cpSync(from, to, {
    recursive: true,
    dereference: true,
    mode: constants.COPYFILE_FICLONE,
    filter: isWanted,
  })

export const createPackageFolder = async (options: PackageOptions): Promise<void> => {
  const { folder, pagesFolder, version, updateKey } = options
  const app = join(folder, 'app')
  mkdirSync(app, { recursive: true })
  const sources = globSync(SOURCES, { cwd: root }).filter(file => !ONLY_FOR_DEVELOPERS.test(file))
  for (const file of sources) copy(join(root, file), join(app, file))
  for (const part of ['ui', 'bridge']) copy(join(pagesFolder, part), join(app, 'build', part))

  const code = sources.filter(file => /\.m?[jt]s$/.test(file))
  const libraryNames = new Set(code.flatMap(file => findImports(readFileSync(join(root, file), 'utf8'))))
  const libraries = findLibraries(root, libraryNames)
  for (const { path } of libraries) copyLibrary(path, join(app, path))

  const manifest = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const { name, productName, description, type } = manifest
  const imports = {
    ...manifest.imports,
    '#start/*': './build/main/*.js',
    '#database-thread': './build/main/database-thread.js',
  }
  const config = { buildTime: Date.now(), ...(updateKey && { updateKey }) }
  const shipped = { name, productName, version, private: true, description, type, imports, config }
  writeFileSync(join(app, 'package.json'), `${JSON.stringify(shipped, null, 2)}\n`)
  await bundleMainProcess(app)

  const inPages = findLibraries(root, Object.keys(manifest.dependencies))
  writeFileSync(join(app, 'LICENCES.txt'), collectLicences([...libraries, ...inPages]))
  copy(process.execPath, join(folder, 'node'))
  for (const program of ['install', 'vedovud'])
    copy(join(root, 'src/launcher', program), join(folder, program))
}

/** Copies a library without its own `node_modules`, which are copied separately. */
const copyLibrary = (path: string, target: string): void => {
  const unwanted = UNUSED_FOLDERS.map(name => join(root, path, name))
  copy(join(root, path), target, file => !unwanted.includes(file) && !UNUSED_IN_LIBRARIES.test(file))
}

/** Collects all licence texts, with the address of each library's source, which some licences require. */
const collectLicences = (libraries: readonly Library[]): string => {
  const node = join(dirname(process.execPath), '..')
  const texts = new Map([[`Node ${process.versions.node}`, readLicences(node)]])
  for (const library of libraries) {
    const { name, version, license = 'see below', repository } = library.manifest
    const source = typeof repository === 'string' ? repository : repository?.url
    texts.set([`${name} ${version} (${license})`, source].filter(Boolean).join(', '), licenceOf(library))
  }
  return [...texts].map(([title, text]) => `== ${title}\n\n${text}`).join('\n\n')
}

const licenceOf = ({ path, manifest }: Library): string => {
  const { name, license = '', author = name } = manifest
  const ownText = readLicences(join(root, path))
  if (ownText) return ownText
  const text = STANDARD_LICENCES[license]
  if (!text) throw new Error(`${name} brings no licence, so it cannot be shipped`)
  return `Copyright ${typeof author === 'string' ? author : author.name}\n\n${text}`
}

const readLicences = (folder: string): string =>
  readdirSync(folder, { withFileTypes: true })
    .filter(entry => entry.isFile() && LICENCE_FILE.test(entry.name))
    .map(({ name }) => readFileSync(join(folder, name), 'utf8').trim())
    .join('\n\n')
