// Describes failed requests for the log. Addresses contain codes and tokens in their query, and error pages often
// repeat them.

import type { VURaziClient } from '#main/foundation/http/client.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { redactText } from '#main/foundation/http/redact-url.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { LogFacts } from '#shared/types/log.ts'

export const outlineOfAnswer = (client: VURaziClient, excerptLength = 300): LogFacts => ({
  status: client.status,
  contentType: client.headers?.get('content-type'),
  body: redactText(client.dataAsText, excerptLength),
})

export const outlineOfFailure = (error: unknown): LogFacts => ({
  code: error instanceof VURaziError ? error.code : undefined,
  message: safeMessageOf(error),
})

export const safeMessageOf = (error: unknown): string => redactText(messageOf(error), 200)
