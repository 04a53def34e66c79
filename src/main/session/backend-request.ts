import type { EnvProvider } from '#main/foundation/env-provider.ts'
import { VURaziClient } from '#main/foundation/http/client.ts'
import type { ClientOptions, TokenProvider } from '#main/foundation/http/client-options.ts'

export type BackendAccess = Readonly<{ auth: TokenProvider; environment: Pick<EnvProvider, 'getURL'> }>

/** Asks in the name of whoever is signed in. With a payload it is a POST. */
export const askBackend = async (
  { auth, environment }: BackendAccess,
  path: string,
  payload?: Readonly<Record<string, unknown>>,
  options?: Pick<ClientOptions, 'headers' | 'timeout'>,
): Promise<VURaziClient> => {
  const client = new VURaziClient({ ...options, withAuth: true }, auth)
  const address = environment.getURL(path)
  await (payload ? client.post(address, payload) : client.get(address))
  return client
}
