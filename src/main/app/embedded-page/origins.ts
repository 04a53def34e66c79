import { envProvider } from '#main/foundation/env-provider.ts'
import { allLoginEndpointOrigins } from '#main/foundation/login-endpoints.ts'

/**
 * Returns the origins from which a window may embed pages of the backend: every login endpoint of this environment,
 * because the user can change it on the sign-in screen, each with and without "www.".
 */
export const allowedStrovaneOrigins = (
  origins = allLoginEndpointOrigins(envProvider.environmentName),
): ReadonlySet<string> =>
  new Set(
    origins.flatMap(origin => [new URL(origin).origin, new URL(origin.replace('://www.', '://')).origin]),
  )
