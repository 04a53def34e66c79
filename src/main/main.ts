import { enableCompileCache } from 'node:module'
import { buildFolder } from './app/windows/build-folder.ts'

// Only what is imported after this call is kept compiled for the next start.
enableCompileCache(`${buildFolder}/compile-cache`)
const { boot } = await import('./app/boot.ts')
await boot()
