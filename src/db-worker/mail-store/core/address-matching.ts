// SQL that finds an address in stored headers, which have it bare or behind a name.

import type { DatabaseSync } from 'node:sqlite'
import { stripAccents } from '#shared/text/plain-letters.ts'

/** Registers functions for letters in every script. SQLite itself folds only A to Z, also in LIKE. */
export const registerLetterFunctions = (connection: DatabaseSync): void => {
  connection.function('lower_case', { deterministic: true }, text =>
    typeof text === 'string' ? text.toLowerCase() : text,
  )
  connection.function('plain_letters', { deterministic: true }, text =>
    typeof text === 'string' ? stripAccents(text) : text,
  )
}

/** Escapes a text for a LIKE pattern with "!" as the escape character. */
export const escapeLikePattern = (raw: string): string => raw.replace(/[!%_]/g, '!$&')

/** Builds the condition. `address` is an SQL expression, such as a bound value, and must be in lower case. */
const isAddress = (headerText: string, address: string): string =>
  `(lower_case(${headerText}) = ${address} OR instr(lower_case(${headerText}), '<' || ${address} || '>') > 0)`

export const senderIs = (address: string): string => isAddress('e.from_addr', address)

/** Builds the condition for a list of recipients in the extras, such as "$.to". */
export const recipientParticipantClause = (jsonPath: string, address: string): string =>
  `EXISTS (
    SELECT 1 FROM json_each(CASE WHEN json_valid(e.extras_json) THEN e.extras_json ELSE '{}' END, '${jsonPath}')
    WHERE ${isAddress('value', address)})`
