// Gives recipients that were entered as bare addresses the name under which the address book or a directory knows them.

import { useTimeoutFn } from '@vueuse/core'
import { defineStore } from 'pinia'
import { markRaw, onScopeDispose, type Ref, watch } from 'vue'
import { givenNameOf } from '#renderer/components/contacts/given-name.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { bareAddressOf, sameEmail } from '#shared/mail/addresses.ts'
import { displayNameOf, formatRecipient, parseContact } from '#shared/mail/recipients.ts'
import type { FoundContact } from '#shared/types/contacts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { type NameLookup, RecipientNameCache } from './recipients/name-cache.ts'
import { toNamedEntry } from './recipients/recipient-text.ts'

type Entries = readonly string[]

export type RecipientDisplayNameOptions<List extends Readonly<Ref<Entries>>> = Readonly<{
  lists: readonly List[]
  lookup: NameLookup
  write: (list: List, entries: string[], renamed: number) => void
  /** While this returns true the lists do not change, and arriving names wait in the cache. */
  paused?: () => boolean
  cache?: RecipientNameCache
}>

const LOOKUP_LIMIT = 5
/** Names that arrive this close together are written at once: each write draws a whole row again. */
const NAME_BATCH_MS = 50

const useRecipientNameStore = defineStore('recipientNames', () => {
  const sharedRecipientNameCache = markRaw(new RecipientNameCache())
  useUserScope().onSignOut(() => sharedRecipientNameCache.clear())
  return { sharedRecipientNameCache }
})

/** Names the recipients in the lists for as long as the calling component lives. */
export const useRecipientDisplayNames = <List extends Readonly<Ref<Entries>>>({
  lists,
  lookup,
  write,
  paused = () => false,
  cache = useRecipientNameStore().sharedRecipientNameCache,
}: RecipientDisplayNameOptions<List>) => {
  let hasEnded = false
  onScopeDispose(() => {
    hasEnded = true
  })

  // Names that are not written yet. The cache may have lost them by then: one that fills up forgets all its names at
  // once.
  const arrived = new Map<string, string | undefined>()

  const applyKnown = () => {
    if (hasEnded || paused()) return
    for (const list of lists) {
      const named = nameRecipients(list.value, address => cache.get(address) ?? arrived.get(address))
      if (named) write(list, named.next, named.renamed)
    }
    arrived.clear()
  }

  const batch = useTimeoutFn(applyKnown, NAME_BATCH_MS, { immediate: false })
  const applySoon = (address: string) => {
    if (hasEnded || paused()) return
    arrived.set(address, cache.get(address))
    if (!batch.isPending.value) batch.start()
  }

  // The lookups whose end is awaited already: every change of a list meets the running ones again.
  const followed = new WeakSet<Promise<void>>()
  const startLookups = (): readonly Promise<void>[] => {
    const addresses = new Set(
      lists.flatMap(list => list.value.flatMap(entry => unnamedRecipientAddress(entry) ?? [])),
    )
    return [...addresses].map(address => {
      const settled = cache.resolve(address, lookup)
      if (!followed.has(settled)) void settled.then(() => applySoon(address))
      followed.add(settled)
      return settled
    })
  }

  const update = () => {
    applyKnown()
    void startLookups()
  }
  watch(() => lists.map(list => [...list.value]), update, { immediate: true })
  watch(paused, applyKnown)

  return {
    /** Waits for the lookups that still run, at most this long. Never rejects. */
    async settle(timeoutMs: number): Promise<void> {
      const timeout = Promise.withResolvers<void>()
      const timer = setTimeout(timeout.resolve, timeoutMs)
      await Promise.race([Promise.all(startLookups()), timeout.promise])
      clearTimeout(timer)
      applyKnown()
    },
  }
}

/** Adds the names that are known to the entries. Null when no entry has got one. */
export const nameRecipients = (
  entries: Entries,
  nameOf: (address: string) => string | undefined,
): Readonly<{ next: string[]; renamed: number }> | null => {
  const next = entries.map(entry => {
    const address = unnamedRecipientAddress(entry)
    const name = address && nameOf(address)
    return name ? toNamedEntry(name, parseContact(entry).address) : entry
  })
  const renamed = next.filter((entry, index) => entry !== entries[index]).length
  return renamed > 0 ? { next, renamed } : null
}

/** The address of an entry without a name, else null. An address in the place of the name is no name. */
const unnamedRecipientAddress = (entry: string): string | null => {
  const address = bareAddressOf(entry)
  return address && formatRecipient(displayNameOf(entry), address) === address ? address : null
}

/** Looks for a name in the address book first, then in the directories. Empty when neither knows one or answers. */
export const lookupRecipientDisplayName = async (
  address: string,
  accountIds: readonly string[],
): Promise<string> => {
  const local = await callMain(main => main.mail?.searchContacts({ prefix: address, limit: LOOKUP_LIMIT }))
  const localName = realNameFor(address, local)
  if (localName) return localName
  const query = {
    query: address,
    accountIds: accountIds.length > 0 ? [...accountIds] : undefined,
    limit: LOOKUP_LIMIT,
  }
  return realNameFor(address, await callMain(main => main.mail?.searchContactsRemote(query)))
}

const realNameFor = (address: string, found: IpcResult<readonly FoundContact[]>): string => {
  const contact = found.success && found.data.find(({ email }) => sameEmail(email, address))
  return contact ? givenNameOf(contact).trim() : ''
}
