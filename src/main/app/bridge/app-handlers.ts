/*
 * Returns the app's version as a bare value, without `answer`.
 */
import { envProvider } from '#main/foundation/env-provider.ts'
import type { HandlersOf } from './registrar.ts'

export const appHandlers = {
  getVersion: () => envProvider.appVersion,
} satisfies HandlersOf<'app'>
