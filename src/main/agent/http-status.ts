import type { VURaziClient } from '#main/foundation/http/client.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'

/** Answers the client. Throws for a status that is no success. */
export const checkHttpStatus = (client: VURaziClient, method: string, path: string): VURaziClient => {
  const { ok, status } = client
  if (ok) return client
  const code = 'HttpStatusError'
  throw new VURaziError(code, `${method} ${path} failed (http ${status})`, { code, method, status })
}
