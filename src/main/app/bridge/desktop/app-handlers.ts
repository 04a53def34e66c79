/*
 * Gives a window the app version from the environment and the Strovane address from the service
 * passed in.
 */
import { envProvider } from '#main/foundation/env-provider.ts'
import type { HandlersOf } from '../registrar.ts'

export type AppServices = Readonly<{ getStrovaneUrl: () => Promise<string> }>

export const appHandlers = ({ getStrovaneUrl }: AppServices) =>
  ({
    getStrovaneUrl: () => getStrovaneUrl(),
    getVersion: () => envProvider.appVersion,
  }) satisfies HandlersOf<'app'>
