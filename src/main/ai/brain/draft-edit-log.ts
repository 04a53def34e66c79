// Keeps the user's changes to the assistant's drafts until the assistant has learned from them. They are stored on the
// disk until the server has accepted them, so they survive restarts. Only the latest are kept, and none whose upload
// fails again and again.

import { join } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { type UserJsonFile, userJsonFile } from '#main/foundation/user-json-file.ts'
import { isRecord } from '#shared/outside-values.ts'
import { type WireRecord, wireList } from '#shared/read-fields.ts'
import type { AiDraftEditEvidence } from './api.ts'

type AiDraftEditEntry = Readonly<{
  evidence: AiDraftEditEvidence
  /** The number of failed uploads. */
  attempts: number
  lastAttemptAt: string
}>

/** The oldest first. */
type Entries = readonly AiDraftEditEntry[]

const LOG_DIR = 'ai-draft-edits'
const LOG_SCHEMA = 1
const TAG = '[AiDraftEditLog]'
const MAX_PENDING = 20
const MAX_ATTEMPTS = 5

const FIELD_TYPES: Readonly<Record<keyof AiDraftEditEvidence, 'string' | 'number'>> = {
  occurredAt: 'string',
  aiOriginalHtml: 'string',
  finalHtml: 'string',
  mode: 'string',
  subject: 'string',
  toCount: 'number',
  ccCount: 'number',
  bccCount: 'number',
  firstRecipientName: 'string',
}

const log = getLogger('main')

export class AiDraftEditLog {
  readonly #folder: string
  #file: UserJsonFile | undefined
  /** The last change of the file. Each one reads and replaces the whole file, so the next has to wait for it. */
  #lastChange: Promise<unknown> = Promise.resolve()

  constructor(userDataPath: string) {
    this.#folder = join(userDataPath, LOG_DIR)
  }

  openForUser(userId: string): void {
    this.#file = userJsonFile({ folder: this.#folder, userId, schema: LOG_SCHEMA, tag: TAG })
  }

  close(): void {
    this.#file = undefined
  }

  /** Never fails. */
  async read(): Promise<Entries> {
    return entriesOf(await this.#file?.read().catch(() => undefined))
  }

  /** Rejects when the change could not be stored. The file is unchanged then. */
  async enqueue(evidence: AiDraftEditEvidence): Promise<void> {
    if (!_isValidEvidence(evidence)) return log.warn(`${TAG} enqueue rejected invalid evidence`)
    const entry = { evidence, attempts: 0, lastAttemptAt: evidence.occurredAt }
    await this.#change(entries => [...entries, entry].slice(-MAX_PENDING))
  }

  ackUploaded(evidence: AiDraftEditEvidence): Promise<void> {
    return this.#change(entries => {
      const left = entries.filter(entry => !isSame(entry.evidence, evidence))
      return left.length < entries.length ? left : undefined
    })
  }

  markAttempted(evidence: AiDraftEditEvidence): Promise<void> {
    return this.#change(entries => {
      if (!entries.some(entry => isSame(entry.evidence, evidence))) return undefined
      const lastAttemptAt = new Date().toISOString()
      return entries.flatMap(entry => {
        if (!isSame(entry.evidence, evidence)) return entry
        const attempts = entry.attempts + 1
        if (attempts < MAX_ATTEMPTS) return { ...entry, attempts, lastAttemptAt }
        log.warn(`${TAG} dropping entry`, { attempts, occurredAt: evidence.occurredAt })
        return []
      })
    })
  }

  /**
   * `edit` returns undefined when there is nothing to write. A file that cannot be read now may still contain edits, so
   * the change fails; a file of another form is replaced.
   */
  #change(edit: (entries: Entries) => Entries | undefined): Promise<void> {
    const file = this.#file
    const change = this.#lastChange.then(async () => {
      const pending = file && edit(entriesOf(await file.read()))
      if (pending) await file.write({ pending })
    })
    this.#lastChange = change.catch(() => undefined)
    return change
  }
}

/** Two edits of the same draft at the same time are the same edit. */
const isSame = (one: AiDraftEditEvidence, other: AiDraftEditEvidence): boolean =>
  one.occurredAt === other.occurredAt && one.aiOriginalHtml === other.aiOriginalHtml

const entriesOf = (stored: WireRecord | undefined): Entries => wireList(stored?.pending).filter(isEntry)

const isEntry = (entry: unknown): entry is AiDraftEditEntry =>
  isRecord(entry) &&
  _isValidEvidence(entry.evidence) &&
  typeof entry.attempts === 'number' &&
  typeof entry.lastAttemptAt === 'string'

const _isValidEvidence = (value: unknown): value is AiDraftEditEvidence =>
  isRecord(value) && Object.entries(FIELD_TYPES).every(([name, type]) => typeof value[name] === type)
