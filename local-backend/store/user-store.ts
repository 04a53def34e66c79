import type { SampleData } from '../sample/sample-data.ts'
import type { RecordDatabase } from './database.ts'
import type { Storage } from './storage.ts'
import type { Uploads } from './uploads.ts'

export type User = Readonly<{ id: string; name: string; email: string }>

/**
 * A function that opens one part of a user's data, such as their sessions. Parts that are made with
 * `keptRecords` or `keptValue` outlive a restart. All others are only in memory.
 */
export type Subject<State> = (store: UserStore) => State

/**
 * Everything that the backend knows about one user. Routes and tests read a part of it by its subject:
 * `store.of(sessions)`.
 */
export class UserStore {
  readonly user: User
  /** Undefined for a user who gets neither sample data nor scripted answers. */
  readonly sample: SampleData | undefined
  readonly uploads: Uploads
  /** Only for `kept.ts`. All other code uses a subject. */
  readonly database: RecordDatabase
  readonly #states = new Map<Subject<object>, object>()
  readonly #closings: (() => void)[] = []

  constructor(user: User, { database, uploads }: Storage, sample?: SampleData) {
    this.user = user
    this.sample = sample
    this.uploads = uploads
    this.database = database
  }

  /** Returns the state of a subject, which the first call opens. */
  of<State extends object>(subject: Subject<State>): State {
    if (!this.#states.has(subject)) this.#states.set(subject, subject(this))
    return this.#states.get(subject) as State
  }

  /**
   * Stores all changes that `work` makes to kept records, or none. `work` must be synchronous. Open subjects
   * with sample records beforehand: a rollback would remove those records too.
   */
  transaction<Result>(work: () => Result): Result {
    return this.database.transaction(work)
  }

  /** Registers what a subject with timers or connections has to close. */
  onClose(close: () => void): void {
    this.#closings.push(close)
  }

  close(): void {
    for (const close of this.#closings.splice(0).reverse()) close()
    this.database.close()
  }
}
