import { UserCache } from '#main/foundation/user-cache.ts'
import { isRecord } from '#shared/outside-values.ts'
import type { PersonaEnvelope } from '#shared/types/email-brain.ts'

export type EmailBrainCacheSnapshot = Readonly<{
  persona: PersonaEnvelope | null
  /** Milliseconds since the epoch. A change on this device does not update it. */
  fetchedAt: number | null
}>

const CACHE_DIR = 'email-brain'
const CACHE_SCHEMA = 1
const NOTHING_CACHED: EmailBrainCacheSnapshot = { persona: null, fetchedAt: null }

/**
 * Stores the last known persona, which is what the assistant has learned about the user. So its page can be shown
 * before the server answers.
 */
export class EmailBrainCache extends UserCache {
  constructor(userDataPath: string) {
    super({ userDataPath, folder: CACHE_DIR, schema: CACHE_SCHEMA, tag: '[EmailBrainCache]' })
  }

  async read(): Promise<EmailBrainCacheSnapshot> {
    const { persona, fetchedAt } = await this.readContent()
    if (!isRecord(persona) || typeof fetchedAt !== 'number') return NOTHING_CACHED
    // Only `write` creates such a file.
    return { persona: persona as PersonaEnvelope, fetchedAt }
  }

  async write(persona: PersonaEnvelope, fetchedAt: number): Promise<void> {
    await this.writeContent({ fetchedAt, persona })
  }
}
