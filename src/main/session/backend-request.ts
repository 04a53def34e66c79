import type { EnvProvider } from '#main/foundation/env-provider.ts'
import { VURaziClient } from '#main/foundation/http/client.ts'
import type { ClientOptions, TokenProvider } from '#main/foundation/http/client-options.ts'
import { filledText, recordOf, type WireRecord, wireList } from '#shared/read-fields.ts'

export type BackendAccess = Readonly<{ auth: TokenProvider; environment: Pick<EnvProvider, 'getURL'> }>

/** Sends a request in the name of the signed-in user: a POST with a payload, and a GET without. */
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

/** Returns the server's description of a failure. A refused request has one for each wrong field. */
export const _errorDetail = ({ detail, message }: WireRecord): string | undefined => {
  const issues = wireList(detail).flatMap(issue => filledText(recordOf(issue).msg) ?? [])
  return filledText(detail) ?? filledText(issues.join('; ')) ?? filledText(message)
}
