// Stores what the user has said and the agent may not have received. The user sees it as sent, so it must survive the
// end of the application.

import { join } from 'node:path'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { type UserJsonFile, userJsonFile } from '#main/foundation/user-json-file.ts'
import { wireList } from '#shared/read-fields.ts'
import type { AgentAsk, Undelivered } from '../agent-session.ts'
import { readAsk } from '../sandbox/write-frames.ts'
import type { SaidMessage } from './agent-turn.ts'

/** What a conversation leaves to its next connection. */
export type Remains = Readonly<{
  said: readonly SaidMessage[]
  answers: Undelivered['answers']
  /** The frame that contains the sent messages of `said`. */
  ask?: Undelivered['ask']
  /** A prompt that the agent has refused without anybody having seen that. */
  refusedAsk?: AgentAsk | undefined
}>

/** The form in which versions before 2027 have stored it. */
type FormerRemains = Pick<Remains, 'refusedAsk'> &
  Readonly<{ firstAsk?: AgentAsk; sentWith?: string; unheard?: Undelivered }>

/** Maps projects to what they have left. */
export type UndeliveredMessages = ReadonlyMap<string, Remains>

const WORDS_DIR = 'agent-unheard'
const WORDS_SCHEMA = 1
const TAG = '[AgentUnheard]'

export class UndeliveredMessagesFile {
  readonly #folder: string
  readonly #inTurn = oneAtATime()
  #file: UserJsonFile | undefined

  constructor(userDataPath: string) {
    this.#folder = join(userDataPath, WORDS_DIR)
  }

  openForUser(userId: string): void {
    this.#file = userJsonFile({ folder: this.#folder, userId, schema: WORDS_SCHEMA, tag: TAG })
  }

  /** A running write is still completed. */
  close(): void {
    this.#file = undefined
  }

  /** Undefined when the file cannot be read now, so that it must not be replaced. */
  async read(): Promise<UndeliveredMessages | undefined> {
    try {
      const stored = await this.#file?.read()
      // Only `write` creates such a file.
      const words = wireList(stored?.words) as [string, Remains | FormerRemains][]
      return new Map(words.map(([id, remains]) => [id, 'said' in remains ? remains : renew(remains)]))
    } catch {
      // The file has logged its failure, here and below.
      return undefined
    }
  }

  /** Returns whether the words were stored. */
  write(words: UndeliveredMessages): Promise<boolean> {
    const file = this.#file
    return this.#inTurn(async () => file?.write({ words: [...words] })).then(
      () => true,
      () => false,
    )
  }
}

const renew = ({ firstAsk, sentWith, unheard, refusedAsk }: FormerRemains): Remains => {
  const { answers = [], ask, prompts = [] } = unheard ?? {}
  const said = [
    ...(ask ? [{ ask: readAsk(ask.frame.frame), isSent: true }] : []),
    ...prompts.map(([, prompt]) => ({ ask: prompt })),
    ...(firstAsk ? [{ ask: firstAsk, sentWith }] : []),
  ]
  return { said, answers, ask, refusedAsk }
}
