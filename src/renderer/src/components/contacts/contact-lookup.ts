// Finds out more about a contact while its card is open: the name and picture that the address book or the server's
// directory knows.

import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import { callMain, type MainProcess, readFromMain } from '#renderer/core/bridge.ts'
import { bareAddressOf, sameEmail } from '#shared/mail/addresses.ts'
import { parseContact } from '#shared/mail/recipients.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'

type CardContact = Readonly<{
  email: string
  displayName: string
  photoUrl: string | null
  source: 'parsed' | 'local' | 'remote'
}>

type FoundContact = Readonly<{ email: string; displayName: string; photoUrl?: string | null }>
type Answer = Promise<IpcResult<readonly FoundContact[]>>

/** Asked for already. They move into the mail namespace's table with their handlers. */
type ContactSearches = Readonly<{
  searchContacts?: (request: Readonly<{ prefix: string; limit: number }>) => Answer
  searchContactsRemote?: (request: Readonly<{ query: string; limit: number }>) => Answer
}>

const LOCAL_LIMIT = 8
const REMOTE_LIMIT = 5

const parsedContact = (raw: string): CardContact => {
  const { address, name } = parseContact(raw)
  return { email: address, displayName: name, photoUrl: null, source: 'parsed' }
}

/**
 * Where nobody has given a name, the address book answers the address and the directory its first part. "Ada" for
 * ada@example.com is neither: somebody has written it so.
 */
const givenName = ({ email, displayName }: FoundContact): string => {
  const address = bareAddressOf(email)
  const isMadeUp =
    sameEmail(displayName, address) || displayName === address.slice(0, address.lastIndexOf('@'))
  return isMadeUp ? '' : displayName
}

const merge = (
  known: CardContact,
  found: FoundContact | undefined,
  source: CardContact['source'],
): CardContact =>
  found
    ? {
        email: found.email,
        displayName: givenName(found) || known.displayName,
        photoUrl: found.photoUrl || known.photoUrl,
        source,
      }
    : known

/** A search that fails has found nobody. */
const findExactly = async (
  address: string,
  search: (searches: ContactSearches) => Answer | undefined,
): Promise<FoundContact | undefined> => {
  const result = await callMain(main => search(searchesOf(main)))
  return result.success ? result.data.find(({ email }) => sameEmail(email, address)) : undefined
}

const searchesOf = ({ mail }: MainProcess) => (mail ?? {}) as ContactSearches

export const useContactLookup = (raw: () => string, isOpen: () => boolean) => {
  const contact = shallowRef(parsedContact(raw()))
  const isLoading = ref(false)

  let opening = Symbol()
  /** Answers a question for later: is this still the card that was open now? */
  const rememberOpening = () => {
    const remembered = opening
    return () => remembered === opening
  }

  const lookUp = async () => {
    const isStillOpen = rememberOpening()
    const { email: address } = contact.value
    const { searchContacts, searchContactsRemote } = readFromMain(searchesOf)
    if (!address || !(searchContacts || searchContactsRemote)) return
    isLoading.value = true

    const local = await findExactly(address, searches =>
      searches.searchContacts?.({ prefix: address, limit: LOCAL_LIMIT }),
    )
    if (!isStillOpen()) return
    contact.value = merge(contact.value, local, 'local')

    const remote = await findExactly(address, searches =>
      searches.searchContactsRemote?.({ query: address, limit: REMOTE_LIMIT }),
    )
    if (!isStillOpen()) return
    contact.value = merge(contact.value, remote, 'remote')
    isLoading.value = false
  }

  const resetLookup = () => {
    opening = Symbol()
    isLoading.value = false
    contact.value = parsedContact(raw())
  }
  watch(
    [isOpen, raw],
    ([opens]) => {
      resetLookup()
      if (opens) void lookUp()
    },
    { immediate: true },
  )
  onScopeDispose(resetLookup)

  return { contact, isLoading, rememberOpening }
}
