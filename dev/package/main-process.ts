// The main process and its database thread in a few files. From source, Node finds, reads and links a thousand at each
// start, which takes it three times as long. The other threads and programs of the main process still run from source.

import { dirname, join, relative } from 'node:path'
import type { Plugin } from 'vite'

/** Some modules find other files by their own place, so each keeps that of its source. */
const keepPlaces = (outputFolder: string): Plugin => ({
  name: 'keep-places',
  transform(code, id) {
    if (!code.includes('import.meta.')) return undefined
    const file = relative(outputFolder, id)
    const folder = `process.getBuiltinModule('node:path').join(import.meta.dirname, '${dirname(file)}')`
    return {
      code: code
        .replaceAll('import.meta.url', `new URL('${file}', import.meta.url).href`)
        .replaceAll('import.meta.dirname', folder),
      // Every line stays where it was.
      map: null,
    }
  },
})

/**
 * One letter that is not ASCII doubles the memory that the text of a whole file takes, and the time to read it. Done last,
 * as the bundler writes such letters out again.
 */
const escapeLetters = (): Plugin => ({
  name: 'escape-letters',
  generateBundle(_options, files) {
    for (const file of Object.values(files))
      if (file.type === 'chunk') file.code = file.code.replace(/[^\0-\x7f]/g, escapeLetter)
  },
})

/** An ordinary import reads all that a module of Node offers, and some of that loads many more modules. */
const takeBuiltinsAsTheyAre = (): Plugin => ({
  name: 'take-builtins-as-they-are',
  generateBundle(_options, files) {
    for (const file of Object.values(files))
      if (file.type === 'chunk') file.code = file.code.replace(BUILTIN_IMPORT, takeBuiltin)
  },
})

/** Of all its names, of some, or of both. */
const BUILTIN_IMPORT =
  /\bimport\s*(?:\*\s*as\s+)?([\w$]+)?\s*,?\s*(?:\{([^{}]*)\})?\s*from\s*["'](node:[\w/]+)["']/g

const takeBuiltin = (_import: string, all = '', some = '', name = ''): string => {
  const names = [...(all ? [all] : []), ...(some ? [`{${some.replaceAll(/\s+as\s+/g, ':')}}`] : [])]
  return `const ${names.map(target => `${target}=process.getBuiltinModule('${name}')`).join()}`
}

const escapeLetter = (letter: string): string => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`

/** What the start needs of other packages. Their many small files take longer to find than to run. */
const PACKAGES_OF_THE_START = [
  '@jellybrick/dbus-next',
  /^(fast-xml-|path-expression-matcher|xml-naming|@nodable\/|strnum|anynum|is-unsafe)/,
  /^@noble\/hashes/,
  'windows-iana',
]

/** Of the packed application, into its folder `build/main`. */
export const bundleMainProcess = async (app: string): Promise<void> => {
  const { build } = await import('vite')
  const outDir = join(app, 'build/main')
  await build({
    root: app,
    configFile: false,
    logLevel: 'warn',
    plugins: [keepPlaces(outDir), escapeLetters(), takeBuiltinsAsTheyAre()],
    ssr: { noExternal: PACKAGES_OF_THE_START },
    build: {
      ssr: true,
      outDir,
      target: `node${process.versions.node}`,
      sourcemap: true,
      rolldownOptions: {
        input: {
          boot: join(app, 'src/main/app/boot.ts'),
          'start-application': join(app, 'src/main/app/start-application.ts'),
          'database-thread': join(app, 'src/db-worker/entry.ts'),
        },
        output: {
          chunkFileNames: '[name]-[hash].js',
          // The names are for those who read a report of a crash.
          minify: { compress: true, mangle: false, codegen: true },
          keepNames: true,
          sourcemapExcludeSources: true,
        },
      },
    },
  })
}
