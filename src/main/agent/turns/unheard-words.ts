// What the user has said to the agent, and the agent may not have heard. The user sees it as sent, so it outlives the
// application.

import { join } from 'node:path'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { type UserJsonFile, userJsonFile } from '#main/foundation/user-json-file.ts'
import { wireList } from '#shared/read-fields.ts'
import type { AgentAsk, Unheard } from '../agent-session.ts'

/** What a conversation leaves to its next connection. */
export type Remains = Readonly<{
  firstAsk?: AgentAsk | undefined
  /** The message with which `firstAsk` went out before: its echo shows that the agent has heard both. */
  sentWith?: string | undefined
  unheard?: Unheard | undefined
  /** Nobody has seen that the agent does not take it. */
  refusedAsk?: AgentAsk | undefined
}>

/** By project. */
export type UnheardWords = ReadonlyMap<string, Remains>

const WORDS_DIR = 'agent-unheard'
const WORDS_SCHEMA = 1
const TAG = '[AgentUnheard]'

export class UnheardWordsFile {
  readonly #folder: string
  readonly #inTurn = oneAtATime()
  #file: UserJsonFile | undefined

  constructor(userDataPath: string) {
    this.#folder = join(userDataPath, WORDS_DIR)
  }

  openForUser(userId: string): void {
    this.#file = userJsonFile({ folder: this.#folder, userId, schema: WORDS_SCHEMA, tag: TAG })
  }

  /** What is being written still arrives. */
  close(): void {
    this.#file = undefined
  }

  /** Undefined when the file cannot be read now. It must not be replaced then. */
  async read(): Promise<UnheardWords | undefined> {
    try {
      const stored = await this.#file?.read()
      // Only `write` makes such a file.
      return new Map(wireList(stored?.words) as [string, Remains][])
    } catch {
      // The file has logged its failure, here and below.
      return undefined
    }
  }

  /** Answers whether they are stored now. */
  write(words: UnheardWords): Promise<boolean> {
    const file = this.#file
    return this.#inTurn(async () => file?.write({ words: [...words] })).then(
      () => true,
      () => false,
    )
  }
}
