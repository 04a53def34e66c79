import packageFile from '../../../../package.json' with { type: 'json' }
import type { HandlersOf } from './registrar.ts'

export const appHandlers = {
  getVersion: () => packageFile.version,
} satisfies HandlersOf<'app'>
