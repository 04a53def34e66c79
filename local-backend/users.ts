import { randomUUID } from 'node:crypto'
import { type ChosenModel, textModel } from './ai/chosen-model.ts'
import { imapLogins } from './mail/imap/imap-logins.ts'
import { passwordKey } from './mail/imap/imap-passwords.ts'
import type { PasswordKey } from './mail/imap/password-key.ts'
import { mailboxes } from './mail/mailboxes.ts'
import { smtpSends } from './mail/sending/smtp-sends.ts'
import { createSampleData, type SampleOptions } from './sample/sample-data.ts'
import { sessions } from './sessions.ts'
import { openFolderStorage, openMemoryStorage, type Storage } from './store/storage.ts'
import { type User, UserStore } from './store/user-store.ts'

/** The users as one request may see them. Routes have no other way to a store. */
export type Caller = Readonly<{
  /** Whose session the request carries. */
  signedIn(): UserStore | undefined
  /** For routes that take another proof than a session, such as a sign-in code or a signed address. */
  reachableUsers(): readonly UserStore[]
}>

export type UsersOptions = Readonly<{
  /** For the own user's store, which is in memory without one. */
  dataFolder?: string
  /** For the passwords of the own user's mailboxes, which are in memory only without one. */
  openPasswordKey?: (dataFolder: string) => PasswordKey
  sample?: SampleOptions
  /** For tests: a preset names a real provider's servers, which must get no login from them. */
  isLoopbackOnly?: boolean
  /** Answers the text routes of every user. */
  model?: ChosenModel | undefined
}>

export class Users {
  /** Generated from a seed at each start. */
  readonly sample: UserStore
  /** The person at this computer. Only on Linux: elsewhere we cannot tell which system user a socket belongs to. */
  readonly own: UserStore | undefined
  readonly #all: UserStore[] = []
  readonly #isLoopbackOnly: boolean
  readonly #model: ChosenModel | undefined

  constructor({ dataFolder, openPasswordKey, sample, isLoopbackOnly = false, model }: UsersOptions) {
    this.#isLoopbackOnly = isLoopbackOnly
    this.#model = model
    if (process.platform === 'linux')
      this.own = openOwnStore(dataFolder ? openFolderStorage(dataFolder) : openMemoryStorage())
    const data = createSampleData(sample)
    this.sample = new UserStore(data.user, openMemoryStorage(), data)
    this.#admit(this.sample)
    if (this.own) {
      if (dataFolder && openPasswordKey) this.own.of(passwordKey).open = () => openPasswordKey(dataFolder)
      this.#admit(this.own)
    }
  }

  /** One more for a test: in memory, and empty without `sample`. */
  add(details: Omit<User, 'id'>, sample?: SampleOptions): UserStore {
    const user = { id: randomUUID(), ...details }
    const store = new UserStore(user, openMemoryStorage(), sample && createSampleData(sample))
    this.#admit(store)
    return store
  }

  /** One who has connected nothing yet. The consent pages offer the sample mailboxes. */
  addWithoutMailbox(details: Omit<User, 'id'>, sample: SampleOptions = {}): UserStore {
    const store = this.add(details, sample)
    const mail = store.of(mailboxes)
    for (const { accountId } of mail.known) mail.disconnect(accountId)
    return store
  }

  /** `isSameSystemUser` takes some milliseconds, so it is asked only when the own user is at stake. */
  callerOf(sessionId: string, isSameSystemUser: () => boolean): Caller {
    const isReachable = (store: UserStore) => store !== this.own || isSameSystemUser()
    return {
      signedIn: () => this.#all.find(store => store.of(sessions).isOpen(sessionId) && isReachable(store)),
      reachableUsers: () => this.#all.filter(isReachable),
    }
  }

  /** Waits a few seconds for mail that is just leaving. */
  async finishSends(): Promise<void> {
    await Promise.all(this.#all.map(store => store.of(smtpSends).end()))
  }

  close(): void {
    for (const store of this.#all) store.close()
  }

  #admit(store: UserStore): void {
    if (this.#isLoopbackOnly) store.of(imapLogins).keepToLoopback()
    store.of(textModel).chosen = this.#model
    this.#all.push(store)
    // What has come due meanwhile leaves now.
    store.of(smtpSends)
  }
}

/** A new folder is a new user, so an application never mixes its cache of the old one with it. */
const openOwnStore = (storage: Storage): UserStore => {
  const { database } = storage
  if (!database.read('user-id', '')) database.write('user-id', '', randomUUID())
  const id = String(database.read('user-id', ''))
  return new UserStore({ id, name: 'Your own mail', email: 'you@vedovud.localhost' }, storage)
}
