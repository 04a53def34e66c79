// What the log may tell when a request did not bring what was asked for. Addresses carry codes and tokens in their query,
// and error pages like to repeat it.

import type { VURaziClient } from '#main/foundation/http/client.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { redactText } from '#main/foundation/http/redact-url.ts'
import { messageOf } from '#shared/outside-values.ts'

export const outlineOfAnswer = (client: VURaziClient, excerptLength = 300): string => {
  const type = client.headers?.get('content-type') ?? '-'
  return `status:${client.status} content_type:${type} body:${redactText(client.dataAsText, excerptLength)}`
}

export const outlineOfFailure = (error: unknown): string => {
  const code = error instanceof VURaziError ? error.code : '-'
  return `code:${code} message:${safeMessageOf(error)}`
}

export const safeMessageOf = (error: unknown): string => redactText(messageOf(error), 200)
