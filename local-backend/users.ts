// The users of the backend, and which of them a request may reach.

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

/** The users that one request may reach. Routes have no other way to a store. */
export type Caller = Readonly<{
  /** Returns the user whose session the request carries. */
  signedIn(): UserStore | undefined
  /**
   * Lists the users for routes that check something other than a session, such as a sign-in code or a signed
   * address.
   */
  reachableUsers(): readonly UserStore[]
}>

export type UsersOptions = Readonly<{
  /** The folder of "Your own mail". Without one, that data is only in memory. */
  dataFolder?: string
  /**
   * Opens the key that encrypts the stored mailbox passwords of "Your own mail". Without it they are only in
   * memory.
   */
  openPasswordKey?: (dataFolder: string) => PasswordKey
  sample?: SampleOptions
  /** Keeps logins on this machine. Set in tests, because the presets name the servers of real providers. */
  isLoopbackOnly?: boolean
  /** The language model that writes and translates for every user. */
  model?: ChosenModel | undefined
}>

export class Users {
  /** The user whose data is generated from a seed at each start. */
  readonly sample: UserStore
  /**
   * The user of "Your own mail". Exists only on Linux: elsewhere we cannot tell which system user a socket
   * belongs to.
   */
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

  /** Adds a user for a test. The store is in memory, and empty without `sample`. */
  add(details: Omit<User, 'id'>, sample?: SampleOptions): UserStore {
    const user = { id: randomUUID(), ...details }
    const store = new UserStore(user, openMemoryStorage(), sample && createSampleData(sample))
    this.#admit(store)
    return store
  }

  /** Adds a user who has not connected a mailbox yet. The consent pages offer the sample mailboxes. */
  addWithoutMailbox(details: Omit<User, 'id'>, sample: SampleOptions = {}): UserStore {
    const store = this.add(details, sample)
    const mail = store.of(mailboxes)
    for (const { accountId } of mail.known) mail.disconnect(accountId)
    return store
  }

  /**
   * Limits a request to the users that it may reach. `isSameSystemUser` takes some milliseconds, so it is
   * only called for "Your own mail".
   */
  callerOf(sessionId: string, isSameSystemUser: () => boolean): Caller {
    const isReachable = (store: UserStore) => store !== this.own || isSameSystemUser()
    return {
      signedIn: () => this.#all.find(store => store.of(sessions).isOpen(sessionId) && isReachable(store)),
      reachableUsers: () => this.#all.filter(isReachable),
    }
  }

  /** Waits a few seconds for mail that is being sent. */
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
    // Opening this subject sends the scheduled mail that has become due meanwhile.
    store.of(smtpSends)
  }
}

/** A new folder gets a new user id, so that an application never mixes it with its cache of an old one. */
const openOwnStore = (storage: Storage): UserStore => {
  const { database } = storage
  if (!database.read('user-id', '')) database.write('user-id', '', randomUUID())
  const id = String(database.read('user-id', ''))
  return new UserStore({ id, name: 'Your own mail', email: 'you@vedovud.localhost' }, storage)
}
