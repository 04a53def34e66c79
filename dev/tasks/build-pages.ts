import { globSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { UserConfig } from 'vite'

const root = join(import.meta.dirname, '../..')

/** Builds the UI and the scripts that run beside its pages, each into a subfolder of `folder`. */
export const buildPages = async (folder: string): Promise<void> => {
  // Tests build too. Their own value of NODE_ENV would produce the slow development build.
  process.env.NODE_ENV = 'production'
  const { build } = await import('vite')
  const { bridgeScript, default: uiConfig } = await import('../../vite.config.ts')
  const buildInto = (name: string, config: UserConfig) =>
    build({
      ...config,
      configFile: false,
      logLevel: 'warn',
      build: { ...config.build, outDir: join(folder, name) },
    })
  await buildInto('ui', uiConfig)
  for (const script of globSync('src/bridge/*-bridge.ts', { cwd: root })) {
    await buildInto('bridge', bridgeScript(basename(script, '.ts')))
  }
}
