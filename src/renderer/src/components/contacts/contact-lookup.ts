// Finds out more about a contact while its card is open: the name and picture that the address book or the server's
// directory knows.

import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import { callMain, type MainCall, readFromMain } from '#renderer/core/bridge.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { parseContact } from '#shared/mail/recipients.ts'
import type { FoundContact } from '#shared/types/contacts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { givenNameOf } from './given-name.ts'

type CardContact = Readonly<{
  email: string
  displayName: string
  photoUrl: string | null
  source: 'parsed' | 'local' | 'remote'
}>

const LOCAL_LIMIT = 8
const REMOTE_LIMIT = 5

const parsedContact = (raw: string): CardContact => {
  const { address, name } = parseContact(raw)
  return { email: address, displayName: name, photoUrl: null, source: 'parsed' }
}

const merge = (
  known: CardContact,
  found: FoundContact | undefined,
  source: CardContact['source'],
): CardContact =>
  found
    ? {
        email: found.email,
        displayName: givenNameOf(found) || known.displayName,
        photoUrl: found.photoUrl || known.photoUrl,
        source,
      }
    : known

/** Searches for the contact with exactly this address. A search that fails counts as one without results. */
const findExactly = async (
  address: string,
  search: MainCall<IpcResult<readonly FoundContact[]>>,
): Promise<FoundContact | undefined> => {
  const result = await callMain(search)
  return result.success ? result.data.find(({ email }) => sameEmail(email, address)) : undefined
}

export const useContactLookup = (raw: () => string, isOpen: () => boolean) => {
  const contact = shallowRef(parsedContact(raw()))
  const isLoading = ref(false)

  let opening = Symbol()
  /** Returns a test for later: whether the card that is open now still is. */
  const rememberOpening = () => {
    const remembered = opening
    return () => remembered === opening
  }

  const lookUp = async () => {
    const isStillOpen = rememberOpening()
    const { email: address } = contact.value
    if (!address || !readFromMain(main => main.mail)) return
    isLoading.value = true

    const local = await findExactly(address, main =>
      main.mail?.searchContacts({ prefix: address, limit: LOCAL_LIMIT }),
    )
    if (!isStillOpen()) return
    contact.value = merge(contact.value, local, 'local')

    const remote = await findExactly(address, main =>
      main.mail?.searchContactsRemote({ query: address, limit: REMOTE_LIMIT }),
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
