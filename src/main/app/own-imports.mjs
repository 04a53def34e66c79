// Finds the files of our own imports. Node itself would look up each of a thousand in package.json and on the disk,
// which is a fifth of the time that they take to load.

import { registerHooks } from 'node:module'
import packageFacts from '../../../package.json' with { type: 'json' }

const root = new URL('../../../', import.meta.url).href

/** Maps the beginnings of our imports, such as "#main/", to their folders. */
const folders = new Map(
  Object.entries(packageFacts.imports).map(([name, folder]) => [
    name.replace('*', ''),
    new URL(folder.replace('*', ''), root).href,
  ]),
)

/** Returns the file of one of our imports, which always end in ".ts". Undefined for all others. */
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
