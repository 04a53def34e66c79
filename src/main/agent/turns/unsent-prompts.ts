// What the user has written to the agent, and nobody has got yet. The window has it, and tells every change, so that it
// outlives the application however that ends.

import { join } from 'node:path'
import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { type UserJsonFile, userJsonFile } from '#main/foundation/user-json-file.ts'
import { wireList } from '#shared/read-fields.ts'
import type { UnsentAgentPrompt } from '#shared/types/agent-prompt.ts'

const RETRY_MS = 5000

export class UnsentPrompts {
  readonly #folder: string
  readonly #inTurn = oneAtATime()
  #userId: string | undefined
  #file: UserJsonFile | undefined
  /** Undefined before a window has read it: what that does not know must not be replaced. */
  #stored: string | undefined
  readonly #storeSent: () => Promise<void>
  readonly #retryTimer: SingleTimer

  /** What a window has sent to the agent, it keeps no longer: `storeSent` comes first. */
  constructor(userDataPath: string, storeSent: () => Promise<void>, clock: Clock = systemClock) {
    this.#folder = join(userDataPath, 'agent-unsent')
    this.#storeSent = storeSent
    this.#retryTimer = new SingleTimer(clock)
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
    const text = JSON.stringify(prompts)
    if (this.#stored === undefined || this.#stored === text) return
    this.#stored = text
    await this.#replace(prompts, text)
  }

  /** When the user signs out. */
  async forget(): Promise<void> {
    const file = this.#file
    this.#userId = undefined
    this.#file = undefined
    this.#stored = undefined
    await this.#inTurn(async () => file?.write({ prompts: [] }))
  }

  async #replace(prompts: readonly UnsentAgentPrompt[], text: string): Promise<void> {
    const file = this.#file
    // While the user types, only the last change counts.
    const isWanted = () => file === this.#file && text === this.#stored
    await this.#inTurn(async () => {
      if (isWanted()) await this.#storeSent()
      if (isWanted()) await file?.write({ prompts })
    }).catch(() => {
      // The file has logged its failure. Perhaps the user writes nothing more.
      if (isWanted()) this.#retryTimer.arm(RETRY_MS, () => void this.#replace(prompts, text))
    })
  }
}
