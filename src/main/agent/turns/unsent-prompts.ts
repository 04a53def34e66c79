// What the user has written to the agent, and nobody has got yet. The window has it, and tells every change, so that it
// outlives the application however that ends.

import { join } from 'node:path'
import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { type UserJsonFile, userJsonFile } from '#main/foundation/user-json-file.ts'
import { wireList } from '#shared/read-fields.ts'
import type { UnsentAgentPrompt } from '#shared/types/agent-prompt.ts'
import type { NativeAgentService } from './turn-service.ts'
import type { WaitingWords } from './unheard-store.ts'

/** What the agent gets without the window. */
type SentPrompts = Pick<NativeAgentService, 'storeUnheard' | 'readWaitingWords'>

const RETRY_MS = 5000

export class UnsentPrompts {
  readonly #folder: string
  readonly #inTurn = oneAtATime()
  #userId: string | undefined
  #file: UserJsonFile | undefined
  /** Undefined before a window has read it: what that does not know must not be replaced. */
  #stored: string | undefined
  readonly #sent: SentPrompts
  readonly #retryTimer: SingleTimer

  constructor(userDataPath: string, sent: SentPrompts, clock: Clock = systemClock) {
    this.#folder = join(userDataPath, 'agent-unsent')
    this.#sent = sent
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
    const sent = await this.#sent.readWaitingWords()
    return prompts.flatMap(prompt => withoutSent(prompt, sent))
  }

  async keep(prompts: readonly UnsentAgentPrompt[]): Promise<void> {
    const text = JSON.stringify(prompts)
    if (this.#stored === undefined || this.#stored === text) return
    this.#stored = text
    await this.#replace(prompts, text)
  }

  /** The same user finds their words again after the next sign-in. */
  close(): void {
    this.#userId = undefined
    this.#file = undefined
    this.#stored = undefined
  }

  /** When the user signs out. */
  async forget(): Promise<void> {
    const file = this.#file
    this.close()
    await this.#inTurn(async () => file?.write({ prompts: [] }))
  }

  async #replace(prompts: readonly UnsentAgentPrompt[], text: string): Promise<void> {
    const file = this.#file
    // While the user types, only the last change counts.
    const isWanted = () => file === this.#file && text === this.#stored
    await this.#inTurn(async () => {
      if (isWanted()) await this.#sent.storeUnheard()
      if (isWanted()) await file?.write({ prompts })
    }).catch(() => {
      // The file has logged its failure. Perhaps the user writes nothing more.
      if (isWanted()) this.#retryTimer.arm(RETRY_MS, () => void this.#replace(prompts, text))
    })
  }
}

/** The application can end after a message was sent, and before its window has told that it no longer has it. */
const withoutSent = (
  prompt: UnsentAgentPrompt,
  sent: readonly WaitingWords[],
): readonly UnsentAgentPrompt[] => {
  const text = prompt.text.trim()
  const isSent = ({ projectId, words }: WaitingWords): boolean =>
    words !== '' &&
    [null, projectId].includes(prompt.projectId) &&
    (text === words || text.startsWith(`${words}\n\n`))
  const { words } = sent.find(isSent) ?? {}
  if (words === undefined) return [prompt]
  return text === words ? [] : [{ ...prompt, text: text.slice(words.length).trimStart() }]
}
