// Finds an address in stored headers, which hold it bare or behind a name.

import type { DatabaseSync } from 'node:sqlite'
import { stripAccents } from '#shared/text/plain-letters.ts'

/** SQLite folds only A to Z, by itself and in LIKE. Contacts have names in every script. */
export const registerLetterFunctions = (connection: DatabaseSync): void => {
  connection.function('lower_case', { deterministic: true }, text =>
    typeof text === 'string' ? text.toLowerCase() : text,
  )
  connection.function('plain_letters', { deterministic: true }, text =>
    typeof text === 'string' ? stripAccents(text) : text,
  )
}

/** For patterns with "!" as the escape character. */
export const escapeLikePattern = (raw: string): string => raw.replace(/[!%_]/g, '!$&')

/** The address has to be in lower case. It is an expression, such as the name of a value. */
const isAddress = (headerText: string, address: string): string =>
  `(lower_case(${headerText}) = ${address} OR instr(lower_case(${headerText}), '<' || ${address} || '>') > 0)`

export const senderIs = (address: string): string => isAddress('e.from_addr', address)

/** The same for a list of recipients in the extras, such as "$.to". */
export const recipientParticipantClause = (jsonPath: string, address: string): string =>
  `EXISTS (
    SELECT 1 FROM json_each(CASE WHEN json_valid(e.extras_json) THEN e.extras_json ELSE '{}' END, '${jsonPath}')
    WHERE ${isAddress('value', address)})`
