import { resolve } from 'node:path'
import vueI18n from '@intlify/unplugin-vue-i18n/vite'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type PluginOption, type UserConfig } from 'vite'
import { mobileAppStores } from './dev/tasks/mobile-app-stores.ts'

const fromRoot = (path: string): string => resolve(import.meta.dirname, path)

/** The browsers that draw our windows need nothing translated. */
const target = 'chrome144'

/** Also used by the tests of components. Messages are compiled here, because a page may not compile code. */
export const uiPlugins = (): PluginOption[] => [
  vue(),
  mobileAppStores(),
  vueI18n({ include: fromRoot('src/locales/**'), dropMessageCompiler: true }),
]

export default defineConfig({
  root: fromRoot('src/renderer'),
  plugins: uiPlugins(),
  // One stylesheet: each request costs more than its bytes, and a screen that was loaded ahead never shows unstyled.
  build: { outDir: fromRoot('build/ui'), emptyOutDir: true, target, cssCodeSplit: false },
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
