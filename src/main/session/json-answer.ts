import type { VURaziClient } from '#main/foundation/http/client.ts'
import { isRecord } from '#shared/outside-values.ts'

type JsonRecord = Readonly<Record<string, unknown>>

/** The body of a finished request as a record, also when the server did not call it JSON. */
export const extractJsonBody = ({
  data,
  dataAsText,
}: Pick<VURaziClient, 'data' | 'dataAsText'>): JsonRecord | undefined =>
  isRecord(data) ? data : parseRecord(dataAsText)

/** Nothing for a text that is no JSON, or no record. */
export const parseRecord = (text: string): JsonRecord | undefined => {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}
