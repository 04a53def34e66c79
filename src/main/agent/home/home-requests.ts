// Sends the requests of the agent's home page in the name of the signed-in user.

import { VURaziClient } from '#main/foundation/http/client.ts'
import type { ClientOptions, QueryParameters } from '#main/foundation/http/client-options.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { isRecord, recordOf } from '#shared/outside-values.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import { checkHttpStatus } from '../http-status.ts'

export type HomeRequests = ReturnType<typeof createHomeRequests>

type Options = Pick<ClientOptions, 'headers' | 'timeout'> & Readonly<{ signal?: AbortSignal }>

/** All requests except those of `clientWith` throw if the status is not a success. */
export const createHomeRequests = ({ auth, environment }: BackendAccess) => {
  const addressOf = (path: string): string => environment.getURL(path)
  const clientWith = (options: Pick<ClientOptions, 'headers' | 'timeout'> = {}): VURaziClient =>
    new VURaziClient({ ...options, withAuth: true }, auth)

  const read = async (path: string, query?: QueryParameters, { signal, ...options }: Options = {}) => {
    const client = clientWith(options)
    await client.get(addressOf(path), query, { signal })
    return checkHttpStatus(client, 'GET', path)
  }
  const write = async (method: 'post' | 'put', path: string, body: WireRecord) => {
    const client = clientWith()
    await client[method](addressOf(path), body)
    return checkHttpStatus(client, method.toUpperCase(), path)
  }

  return {
    /** For callers that check the status themselves. */
    clientWith,
    addressOf,
    /** This function and the next two return an empty record if the body is not one. */
    get: async (path: string, query?: QueryParameters, options?: Options): Promise<WireRecord> =>
      recordOf((await read(path, query, options)).data),
    post: async (path: string, body: WireRecord): Promise<WireRecord> =>
      recordOf((await write('post', path, body)).data),
    put: async (path: string, body: WireRecord): Promise<WireRecord> =>
      recordOf((await write('put', path, body)).data),
    /** Also returns the size of the response in bytes, as it was received. */
    async getWithSize(path: string, query?: QueryParameters, options?: Options) {
      const { data, responseSize } = await read(path, query, options)
      return { body: recordOf(data), size: responseSize }
    },
    /** This function and the next one also throw if the body is not a record, as for a gateway's page. */
    getRecord: async (path: string, query?: QueryParameters, options?: Options): Promise<WireRecord> =>
      requireRecord(await read(path, query, options), path),
    postRecord: async (path: string, body: WireRecord): Promise<WireRecord> =>
      requireRecord(await write('post', path, body), path),
    /**
     * For a GET that changes something. `isRepeated` means that an earlier attempt got no response but may have worked.
     */
    async getWithRepetition(path: string, query?: QueryParameters) {
      const client = await read(path, query)
      return { body: requireRecord(client, path), isRepeated: client.isRepeated }
    },
  }
}

const requireRecord = ({ data }: VURaziClient, path: string): WireRecord => {
  if (!isRecord(data)) throw new Error(`${path} answered no JSON object`)
  return data
}
