import { join } from 'node:path'
import { type UserJsonFile, userJsonFile } from '#main/foundation/user-json-file.ts'
import { isRecord } from '#shared/outside-values.ts'
import type { PersonaEnvelope } from '#shared/types/email-brain.ts'

export type EmailBrainCacheSnapshot = Readonly<{
  persona: PersonaEnvelope | null
  /** Milliseconds since 1970. A change that was made on this device keeps the earlier time. */
  fetchedAt: number | null
}>

const CACHE_DIR = 'email-brain'
const CACHE_SCHEMA = 1
const NOTHING_CACHED: EmailBrainCacheSnapshot = { persona: null, fetchedAt: null }

/**
 * What the assistant has learned of the user, as it was last seen: so the page about it paints before any answer. The file
 * outlives the sign-out. Nothing here fails: without the file, the page waits for the server.
 */
export class EmailBrainCache {
  readonly #folder: string
  #file: UserJsonFile | undefined

  constructor(userDataPath: string) {
    this.#folder = join(userDataPath, CACHE_DIR)
  }

  openForUser(userId: string): void {
    this.#file = userJsonFile({
      folder: this.#folder,
      userId,
      schema: CACHE_SCHEMA,
      tag: '[EmailBrainCache]',
    })
  }

  close(): void {
    this.#file = undefined
  }

  async read(): Promise<EmailBrainCacheSnapshot> {
    // The file has logged its failure, here and below.
    const { persona, fetchedAt } = (await this.#file?.read().catch(() => undefined)) ?? {}
    if (!isRecord(persona) || typeof fetchedAt !== 'number') return NOTHING_CACHED
    // Only `write` makes such a file.
    return { persona: persona as PersonaEnvelope, fetchedAt }
  }

  async write(persona: PersonaEnvelope, fetchedAt: number): Promise<void> {
    await this.#file?.write({ fetchedAt, persona }).catch(() => undefined)
  }
}
