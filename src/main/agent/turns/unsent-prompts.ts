// What the user has written to the agent, and nobody has got yet. The window has it, and tells every change, so that it
// outlives the application however that ends.

import { join } from 'node:path'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { type UserJsonFile, userJsonFile } from '#main/foundation/user-json-file.ts'
import { wireList } from '#shared/read-fields.ts'
import type { UnsentAgentPrompt } from '#shared/types/agent-prompt.ts'

export class UnsentPrompts {
  readonly #folder: string
  readonly #inTurn = oneAtATime()
  #userId: string | undefined
  #file: UserJsonFile | undefined
  /** Undefined before a window has read it: what that does not know must not be replaced. */
  #stored: string | undefined

  constructor(userDataPath: string) {
    this.#folder = join(userDataPath, 'agent-unsent')
  }

  openForUser(userId: string): void {
    // A window reads it once for each user.
    if (userId === this.#userId) return
    this.#userId = userId
    this.#file = userJsonFile({ folder: this.#folder, userId, schema: 1, tag: '[AgentUnsent]' })
    this.#stored = undefined
  }

  /** Rejects when it cannot be read now. */
  async read(): Promise<readonly UnsentAgentPrompt[]> {
    const file = this.#file
    if (!file) throw new Error('Nobody is signed in')
    const content = await this.#inTurn(() => file.read())
    // Only `keep` makes such a file.
    const prompts = wireList(content?.prompts) as readonly UnsentAgentPrompt[]
    if (file === this.#file) this.#stored = JSON.stringify(prompts)
    return prompts
  }

  async keep(prompts: readonly UnsentAgentPrompt[]): Promise<void> {
    const file = this.#file
    const text = JSON.stringify(prompts)
    if (this.#stored === undefined || this.#stored === text) return
    this.#stored = text
    await this.#inTurn(async () => {
      // While the user types, only the last change counts.
      if (this.#stored === text) await file?.write({ prompts })
    })
  }

  /** When the user signs out. */
  async forget(): Promise<void> {
    const file = this.#file
    this.#userId = undefined
    this.#file = undefined
    this.#stored = undefined
    await this.#inTurn(async () => file?.write({ prompts: [] }))
  }
}
