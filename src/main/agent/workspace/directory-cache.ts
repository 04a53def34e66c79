import { UserCache } from '#main/foundation/user-cache.ts'
import { recordOf } from '#shared/outside-values.ts'
import { filledText, stringsIn, wireList } from '#shared/read-fields.ts'
import type { DezarudAgent, DezarudChannelRow, DezarudDirectorySnapshot } from '#shared/types/dezarud.ts'

const CACHE_DIR = 'dezarud-directory'
const CACHE_SCHEMA = 1

/**
 * Stores whom the user can write to in the team chat, so that the pickers can be shown before the server answers. The
 * user for whom it is open is also the user of the whole team chat.
 */
export class DezarudAgentsCache extends UserCache {
  #boundUserId: string | null = null

  constructor(userDataPath: string) {
    super({ userDataPath, folder: CACHE_DIR, schema: CACHE_SCHEMA, tag: '[DezarudAgentsCache]' })
  }

  get boundUserId(): string | null {
    return this.#boundUserId
  }

  override openForUser(userId: string): void {
    super.openForUser(userId)
    this.#boundUserId = userId
  }

  override close(): void {
    super.close()
    this.#boundUserId = null
  }

  async read(): Promise<DezarudDirectorySnapshot> {
    const ownerId = this.#boundUserId
    const { agents, fetchedAt, serverIds, channels } = await this.readContent()
    if (!Array.isArray(agents) || typeof fetchedAt !== 'number') return emptyDirectory(ownerId)
    return {
      agents: agents.filter(isAgent),
      fetchedAt,
      ownerId,
      serverIds: stringsIn(serverIds),
      channels: wireList(channels).filter(isChannelRow),
    }
  }

  async write(
    agents: readonly DezarudAgent[],
    fetchedAt: number,
    serverIds: readonly string[] = [],
    channels: readonly DezarudChannelRow[] = [],
  ): Promise<void> {
    await this.writeContent({ fetchedAt, agents, serverIds, channels })
  }
}

export const emptyDirectory = (ownerId: string | null): DezarudDirectorySnapshot => ({
  agents: [],
  fetchedAt: null,
  ownerId,
  serverIds: [],
  channels: [],
})

// Only `write` creates such a file, so it is enough to check the fields that every picker needs.
const isAgent = (value: unknown): value is DezarudAgent => {
  const { id, displayName, serverId, channels } = recordOf(value)
  const hasTexts = filledText(id) && typeof displayName === 'string' && typeof serverId === 'string'
  return Boolean(hasTexts) && Array.isArray(channels)
}

const isChannelRow = (value: unknown): value is DezarudChannelRow => {
  const { workspace, channel } = recordOf(value)
  const { id, name } = recordOf(channel)
  return [recordOf(workspace).id, id, name].every(text => filledText(text))
}
