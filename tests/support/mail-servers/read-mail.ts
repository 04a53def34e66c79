import { execFileSync } from 'node:child_process'
import { join } from 'node:path'

type Person = readonly [name: string, address: string]

/** A message as its recipient sees it. */
export type ReadMail = Readonly<{
  /** The decoded headers, by their names in lower case. */
  headers: Readonly<Record<string, string>>
  from: readonly Person[]
  to: readonly Person[]
  cc: readonly Person[]
  body: string
  files: readonly Readonly<{
    filename: string | null
    type: string
    disposition: string | null
    contentId: string | null
    base64: string
  }>[]
  /** Violations of the mail standards that did not prevent the reading. */
  faults: readonly string[]
}>

const READER = join(import.meta.dirname, 'read-mail.py')

/** Reads a message with Python's own library, which shares no code with the libraries of the application. */
export const readMail = (content: Uint8Array): ReadMail =>
  JSON.parse(
    execFileSync('python3', [READER], { input: content, encoding: 'utf8', maxBuffer: 256 * 2 ** 20 }),
  )
