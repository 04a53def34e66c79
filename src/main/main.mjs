// Plain JavaScript: for a first file in TypeScript Node loads its compiler again at each start, a tenth of a second.

import { enableCompileCache } from 'node:module'
import { join } from 'node:path'
import './app/own-imports.mjs'

// Only what is imported after this call is kept compiled for the next start.
enableCompileCache(join(import.meta.dirname, '../../build/compile-cache'))
const { boot } = await import('#start/boot')
await boot()
