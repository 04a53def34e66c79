import { resolve } from 'node:path'
import vueI18n from '@intlify/unplugin-vue-i18n/vite'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type PluginOption, type UserConfig } from 'vite'
import { mobileAppStores } from './dev/tasks/mobile-app-stores.ts'
import { OLDEST_BROWSER_VERSION } from './src/platform/browser/find-browser.ts'

const fromRoot = (path: string): string => resolve(import.meta.dirname, path)

/** The browsers that draw our windows need nothing translated. */
const target = `chrome${OLDEST_BROWSER_VERSION}`

/** Also used by the tests of components. Messages are compiled here, because a page may not compile code. */
export const uiPlugins = (): PluginOption[] => [
  vue(),
  mobileAppStores(),
  vueI18n({ include: fromRoot('src/locales/**'), dropMessageCompiler: true }),
]

/**
 * Five of six messages are nothing but text, and a page takes them as such. As the trees that the message compiler makes
 * of them, they would be thirteen thousand objects more at each start.
 */
const keepPlainMessages = (): PluginOption => ({
  name: 'keep-plain-messages',
  transform: {
    order: 'post',
    filter: { id: /\/locales\/.*\.json$/ },
    handler: code => {
      const plain = code.replaceAll(/{"t":0,"b":{"t":2,"i":\[{"t":3}\],"s":("(?:[^"\\]|\\.)*")}}/g, '$1')
      const messages = JSON.parse(plain.slice(plain.indexOf('{'), plain.lastIndexOf('}') + 1))
      // A page reads JSON faster than a script.
      return { code: `export default JSON.parse(${JSON.stringify(JSON.stringify(messages))})`, map: null }
    },
  },
})

/** Most windows need the inbox's scripts, and else would ask for them only when those before have loaded. */
const preloadInbox = (): PluginOption => ({
  name: 'preload-inbox',
  transformIndexHtml: {
    order: 'post',
    handler: (_, { bundle = {} }) =>
      Object.keys(bundle)
        .filter(file => /\/(inbox|rolldown-runtime)-.*\.js$/.test(file))
        .map(file => ({ tag: 'link', attrs: { rel: 'modulepreload', crossorigin: true, href: `/${file}` } })),
  },
})

/**
 * The browser keeps what it has compiled of a script, but does so before the first screen has used it. Without this line
 * it would compile some 1,700 functions anew at each start.
 */
const compileFirstScreen = (): PluginOption => ({
  name: 'compile-first-screen',
  generateBundle: {
    order: 'post',
    handler(_, bundle) {
      for (const script of Object.values(bundle)) {
        if (script.type === 'chunk' && ['start', 'inbox'].includes(script.name))
          script.code = `//# allFunctionsCalledOnLoad\n${script.code}`
      }
    },
  },
})

export default defineConfig({
  root: fromRoot('src/renderer'),
  plugins: [uiPlugins(), keepPlainMessages(), preloadInbox(), compileFirstScreen()],
  build: {
    outDir: fromRoot('build/ui'),
    emptyOutDir: true,
    target,
    // Each request costs more than its bytes. So there is one stylesheet, which also keeps a screen that was loaded ahead
    // from showing unstyled, and the inbox comes in a few scripts instead of eighty.
    cssCodeSplit: false,
    // The browsers know `modulepreload`, and the code for others would be one request more before the first screen.
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 1000,
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: [
            { name: 'start', test: /src\/renderer\/src\/main\.ts$/, priority: 2 },
            { name: 'inbox', test: /\/(main-shell|mail-workspace)\.vue/, priority: 1 },
          ],
        },
      },
    },
  },
})

/** A script that runs beside a page becomes the source of one function that takes the page's host. */
export const bridgeScript = (name: string): UserConfig => ({
  build: {
    outDir: fromRoot('build/bridge'),
    emptyOutDir: false,
    target,
    minify: false,
    lib: {
      entry: fromRoot(`src/bridge/${name}.ts`),
      formats: ['iife'],
      name: 'openBridge',
      fileName: () => `${name}.js`,
    },
    rolldownOptions: { output: { postBanner: 'host => {', postFooter: 'openBridge(host)\n}' } },
  },
})
