// Finds the files of our own imports. Node would ask the disk and the map in package.json for each of a thousand, which
// takes a fifth of the time that they need to load.

import { registerHooks } from 'node:module'
import packageFacts from '../../../package.json' with { type: 'json' }

const root = new URL('../../../', import.meta.url).href

/** By "#main/" and the like. */
const folders = new Map(
  Object.entries(packageFacts.imports).map(([name, folder]) => [
    name.replace('*', ''),
    new URL(folder.replace('*', ''), root).href,
  ]),
)

/** Every import of ours names its file with the ending. Undefined for all others. */
const findOwnFile = (specifier, importer) => {
  if (!specifier.endsWith('.ts')) return undefined
  if (specifier.startsWith('.')) return new URL(specifier, importer).href
  const [name] = specifier.split('/', 1)
  const folder = folders.get(`${name}/`)
  return folder && folder + specifier.slice(name.length + 1)
}

registerHooks({
  resolve(specifier, context, resolveOtherwise) {
    const url = findOwnFile(specifier, context.parentURL)
    return url
      ? { url, format: 'module-typescript', shortCircuit: true }
      : resolveOtherwise(specifier, context)
  },
})
