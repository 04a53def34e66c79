import { execFileSync } from 'node:child_process'
import { join } from 'node:path'

type Person = readonly [name: string, address: string]

/** A message as its recipient sees it. */
export type ReadMail = Readonly<{
  /** By their names in small letters, decoded. */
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
  /** What breaks the rules for mail, though the reader could make something of it. */
  faults: readonly string[]
}>

const READER = join(import.meta.dirname, 'read-mail.py')

/** With Python's own library, which shares nothing with those that write and read our mail. */
export const readMail = (content: Uint8Array): ReadMail =>
  JSON.parse(
    execFileSync('python3', [READER], { input: content, encoding: 'utf8', maxBuffer: 256 * 2 ** 20 }),
  )
