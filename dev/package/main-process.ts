// Bundles the main process and its database thread into a few files for the packed application. A start from
// source takes three times as long, because Node has to load a thousand files. All other threads and programs
// still run from source.

import { dirname, join, relative } from 'node:path'
import type { Plugin } from 'vite'

/**
 * Replaces `import.meta` paths by those of the source file, because some modules find other files relative to
 * their own.
 */
const keepSourcePaths = (outputFolder: string): Plugin => ({
  name: 'keep-source-paths',
  transform(code, id) {
    if (!code.includes('import.meta.')) return undefined
    const file = relative(outputFolder, id)
    const folder = `process.getBuiltinModule('node:path').join(import.meta.dirname, '${dirname(file)}')`
    return {
      code: code
        .replaceAll('import.meta.url', `new URL('${file}', import.meta.url).href`)
        .replaceAll('import.meta.dirname', folder),
      // No line moves, so the source map stays valid.
      map: null,
    }
  },
})

/**
 * Escapes all letters that are not ASCII. A single one doubles the memory and the reading time of the whole
 * file. This must be the last step, because the bundler would write the letters out again.
 */
const escapeLetters = (): Plugin => ({
  name: 'escape-letters',
  generateBundle(_options, files) {
    for (const file of Object.values(files))
      if (file.type === 'chunk') file.code = file.code.replace(/[^\0-\x7f]/g, escapeLetter)
  },
})

/**
 * Replaces imports of Node's modules. An ordinary import reads every export, and some of these load many more
 * modules.
 */
const replaceBuiltinImports = (): Plugin => ({
  name: 'replace-builtin-imports',
  generateBundle(_options, files) {
    for (const file of Object.values(files))
      if (file.type === 'chunk') file.code = file.code.replace(BUILTIN_IMPORT, replaceBuiltinImport)
  },
})

/** Matches an import of a Node module, with a default or namespace name, single names, or both. */
const BUILTIN_IMPORT =
  /\bimport\s*(?:\*\s*as\s+)?([\w$]+)?\s*,?\s*(?:\{([^{}]*)\})?\s*from\s*["'](node:[\w/]+)["']/g

const replaceBuiltinImport = (_import: string, all = '', some = '', name = ''): string => {
  const names = [...(all ? [all] : []), ...(some ? [`{${some.replaceAll(/\s+as\s+/g, ':')}}`] : [])]
  return `const ${names.map(target => `${target}=process.getBuiltinModule('${name}')`).join()}`
}

const escapeLetter = (letter: string): string => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`

/**
 * Packages that the start needs. They are bundled too, because finding their many small files takes longer
 * than running them.
 */
const PACKAGES_OF_THE_START = [
  '@jellybrick/dbus-next',
  /^(fast-xml-|path-expression-matcher|xml-naming|@nodable\/|strnum|anynum|is-unsafe)/,
  /^@noble\/hashes/,
  'windows-iana',
]

/** Bundles the main process of the packed application into its folder `build/main`. */
export const bundleMainProcess = async (app: string): Promise<void> => {
  const { build } = await import('vite')
  const outDir = join(app, 'build/main')
  await build({
    root: app,
    configFile: false,
    logLevel: 'warn',
    plugins: [keepSourcePaths(outDir), escapeLetters(), replaceBuiltinImports()],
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
          // Names are kept, so that crash reports can be read.
          minify: { compress: true, mangle: false, codegen: true },
          keepNames: true,
          sourcemapExcludeSources: true,
        },
      },
    },
  })
}
