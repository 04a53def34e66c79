import type { VURaziClient } from '#main/foundation/http/client.ts'
import { isRecord, parseRecord } from '#shared/outside-values.ts'

/** Returns the body of a finished request as a record, also when the server did not declare it as JSON. */
export const extractJsonBody = ({
  data,
  dataAsText,
}: Pick<VURaziClient, 'data' | 'dataAsText'>): Readonly<Record<string, unknown>> | undefined =>
  isRecord(data) ? data : parseRecord(dataAsText)
