import type { SampleData } from '../sample/sample-data.ts'
import type { RecordDatabase } from './database.ts'
import type { Storage } from './storage.ts'
import type { Uploads } from './uploads.ts'

export type User = Readonly<{ id: string; name: string; email: string }>

/**
 * One subject of a store, as the function that opens it. `keptRecords` and `keptValue` make those that outlive a
 * restart; whatever else such a function holds is in memory only.
 */
export type Subject<State> = (store: UserStore) => State

/** Everything that the backend knows of one user. Routes and tests ask it for a subject: `store.of(sessions)`. */
export class UserStore {
  readonly user: User
  /** Absent for a user who gets no sample data and no scripted answer. */
  readonly sample: SampleData | undefined
  readonly uploads: Uploads
  /** For `kept.ts`; everybody else goes through a subject. */
  readonly database: RecordDatabase
  readonly #states = new Map<Subject<object>, object>()
  readonly #closings: (() => void)[] = []

  constructor(user: User, { database, uploads }: Storage, sample?: SampleData) {
    this.user = user
    this.sample = sample
    this.uploads = uploads
    this.database = database
  }

  /** Opens the subject at the first call. */
  of<State extends object>(subject: Subject<State>): State {
    if (!this.#states.has(subject)) this.#states.set(subject, subject(this))
    return this.#states.get(subject) as State
  }

  /**
   * All of its changes to kept records, or none. `work` must not wait. Open subjects with sample records before it: a
   * rollback would take those along.
   */
  transaction<Result>(work: () => Result): Result {
    return this.database.transaction(work)
  }

  /** For a subject that has timers or connections. */
  onClose(close: () => void): void {
    this.#closings.push(close)
  }

  close(): void {
    for (const close of this.#closings.splice(0).reverse()) close()
    this.database.close()
  }
}
