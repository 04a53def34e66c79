// Finds an address in stored header texts, which hold it bare or behind a name.

import type { DatabaseSync } from 'node:sqlite'

/** SQLite folds only A to Z, by itself and in LIKE. Contacts have names in every script. */
export const registerLowerCase = (connection: DatabaseSync): void =>
  connection.function('lower_case', { deterministic: true }, text =>
    typeof text === 'string' ? text.toLowerCase() : text,
  )

/** For patterns with "!" as the escape character. */
export const escapeLikePattern = (raw: string): string => raw.replace(/[!%_]/g, '!$&')

/** The pattern `addressPattern` that belongs to the value `address` below. */
export const addressPatternOf = (address: string): string => `%<${escapeLikePattern(address)}>%`

/** Takes the values `address`, in lower case, and `addressPattern`. */
const isAddress = (headerText: string): string =>
  `(lower_case(${headerText}) = :address OR lower_case(${headerText}) LIKE :addressPattern ESCAPE '!')`

export const SENDER_IS_ADDRESS = isAddress('e.from_addr')

/** The same for a list of recipients in the extras, such as "$.to". */
export const recipientParticipantClause = (jsonPath: string): string =>
  `EXISTS (
    SELECT 1 FROM json_each(CASE WHEN json_valid(e.extras_json) THEN e.extras_json ELSE '{}' END, '${jsonPath}')
    WHERE ${isAddress('value')})`
