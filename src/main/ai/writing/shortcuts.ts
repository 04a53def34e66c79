// Manages the user's own prompts for the writing assistant. The server stores them, and every operation returns all of
// them. A successful change returns null when they cannot be read afterwards: if it threw, the user would make the
// change twice.

import { checkHttpStatus } from '#main/agent/http-status.ts'
import { VURaziClient } from '#main/foundation/http/client.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { textOf } from '#shared/outside-values.ts'
import { recordOf, type WireRecord, wireBoolean, wireList, wireNumber } from '#shared/read-fields.ts'
import type { AiShortcut, AiShortcutPatch, NewAiShortcut } from '#shared/types/ai-write.ts'

const PATH = '/api/vu-zodar/settings/shortcuts'

const log = taggedLog('[AiShortcuts]')

const pathOf = (id: string): string => `${PATH}/${encodeURIComponent(id)}`

export class AiShortcutsService {
  readonly #backend: BackendAccess

  constructor(backend: BackendAccess) {
    this.#backend = backend
  }

  async list(): Promise<readonly AiShortcut[]> {
    return readShortcuts(await this.#ask('get', PATH))
  }

  async create(shortcut: NewAiShortcut): Promise<readonly AiShortcut[] | null> {
    await this.#ask('post', PATH, shortcut)
    return this.#listAfterChange()
  }

  async update(id: string, patch: AiShortcutPatch): Promise<readonly AiShortcut[] | null> {
    const answer = await this.#ask('put', pathOf(id), patch)
    return Array.isArray(answer.shortcuts) ? readShortcuts(answer) : this.#listAfterChange()
  }

  async delete(id: string): Promise<readonly AiShortcut[] | null> {
    await this.#ask('delete', pathOf(id))
    return this.#listAfterChange()
  }

  async #listAfterChange(): Promise<readonly AiShortcut[] | null> {
    try {
      return await this.list()
    } catch (error) {
      log.warn('list not read after a change', { err: error })
      return null
    }
  }

  async #ask(
    method: 'get' | 'post' | 'put' | 'delete',
    path: string,
    body?: WireRecord,
  ): Promise<WireRecord> {
    const { auth, environment } = this.#backend
    const client = new VURaziClient({ withAuth: true }, auth)
    await client[method](environment.getURL(path), body)
    // Throws after a refusal: otherwise it would look like an empty list or a successful change.
    return recordOf(checkHttpStatus(client, method.toUpperCase(), path).data)
  }
}

const readShortcuts = (answer: WireRecord): readonly AiShortcut[] =>
  wireList(answer.shortcuts)
    .flatMap(entry => readShortcut(recordOf(entry)) ?? [])
    .sort((one, other) => one.order - other.order)

/** Undefined for an entry that could not be shown or changed. */
const readShortcut = (entry: WireRecord): AiShortcut | undefined => {
  const [id, name] = [textOf(entry.id), textOf(entry.name)]
  if (!id || !name) return undefined
  const { category, created_at, updated_at } = entry
  return {
    id,
    name,
    instruction: textOf(entry.instruction),
    category: category === 'compose' || category === 'reply' ? category : 'general',
    is_active: wireBoolean(entry.is_active) ?? true,
    order: wireNumber(entry.order),
    ...(typeof created_at === 'string' && { created_at }),
    ...(typeof updated_at === 'string' && { updated_at }),
  }
}
