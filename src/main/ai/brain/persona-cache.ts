import { UserCache } from '#main/foundation/user-cache.ts'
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

/** What the assistant has learned of the user, as it was last seen: so the page about it paints before any answer. */
export class EmailBrainCache extends UserCache {
  constructor(userDataPath: string) {
    super({ userDataPath, folder: CACHE_DIR, schema: CACHE_SCHEMA, tag: '[EmailBrainCache]' })
  }

  async read(): Promise<EmailBrainCacheSnapshot> {
    const { persona, fetchedAt } = await this.readContent()
    if (!isRecord(persona) || typeof fetchedAt !== 'number') return NOTHING_CACHED
    // Only `write` makes such a file.
    return { persona: persona as PersonaEnvelope, fetchedAt }
  }

  async write(persona: PersonaEnvelope, fetchedAt: number): Promise<void> {
    await this.writeContent({ fetchedAt, persona })
  }
}
