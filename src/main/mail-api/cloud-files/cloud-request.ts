// Sends requests about cloud drives. No file passes through them: the backend fetches a chosen file itself,
// and returns the address where a message finds it.

import type { VURaziClient } from '#main/foundation/http/client.ts'
import { _errorDetail, askBackend, type BackendAccess } from '#main/session/backend-request.ts'
import { isRecord } from '#shared/outside-values.ts'
import { readNumber, recordOf, type WireRecord } from '#shared/read-fields.ts'

/** Long, since the backend may download a large file before it answers. */
const TIMEOUT_MS = 120_000

/** Sends a GET request. Absent and empty values are left out of the query. */
export const getFromDrive = async (
  backend: BackendAccess,
  path: string,
  query: Readonly<Record<string, string | undefined>> = {},
): Promise<WireRecord> => {
  const given = Object.entries(query).flatMap(([name, value]) => (value ? [[name, value]] : []))
  const address = given.length > 0 ? `${path}?${new URLSearchParams(given)}` : path
  return _body(await askBackend(backend, address, undefined, { timeout: TIMEOUT_MS }), `GET ${path}`)
}

export const postToDrive = async (
  backend: BackendAccess,
  path: string,
  payload: WireRecord,
): Promise<WireRecord> =>
  _body(await askBackend(backend, path, payload, { timeout: TIMEOUT_MS }), `POST ${path}`)

/**
 * Returns the body, or throws. A connector that is not installed answers HTTP 200, and reports its failure
 * in one of two fields.
 */
const _body = ({ ok, status: httpStatus, data }: VURaziClient, action: string): WireRecord => {
  const body = recordOf(data)
  const refuse = (reason: string) => new Error(_errorDetail(body) ?? `${action} failed (${reason})`)
  // A web page instead of an answer must not count as an empty folder.
  if (!ok || !isRecord(data)) throw refuse(`http ${httpStatus}`)
  const status = readNumber(body.status) ?? 0
  if (status !== 0) throw refuse(`status ${status}`)
  const statusCode = readNumber(body.status_code) ?? 200
  if (statusCode !== 200) throw refuse(`status ${statusCode}`)
  return body
}
