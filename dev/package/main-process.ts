// The main process in a few files. From source, Node finds, reads and links a thousand at each start, which takes it three
// times as long. Threads and programs that the main process starts still run from source.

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

/** Of the packed application, into its folder `build/main`. */
export const bundleMainProcess = async (app: string): Promise<void> => {
  const { build } = await import('vite')
  const outDir = join(app, 'build/main')
  await build({
    root: app,
    configFile: false,
    logLevel: 'warn',
    plugins: [keepPlaces(outDir)],
    build: {
      ssr: true,
      outDir,
      target: `node${process.versions.node}`,
      sourcemap: true,
      rolldownOptions: {
        input: ['boot', 'start-application'].map(name => join(app, `src/main/app/${name}.ts`)),
        output: { chunkFileNames: '[name]-[hash].js', keepNames: true, sourcemapExcludeSources: true },
      },
    },
  })
}
