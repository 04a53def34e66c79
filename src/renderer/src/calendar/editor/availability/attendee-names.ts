// Looks up the names of a meeting's people.

import { computed, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { lookupRecipientDisplayName, useRecipientDisplayNames } from '#renderer/compose/recipient-names.ts'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import { displayNameOf } from '#shared/mail/recipients.ts'
import { attendeeDisplayName } from './availability.ts'

/** `user` is the address of the user, who is shown as "you". */
export const useAttendeeNames = (
  addresses: () => readonly string[],
  user: () => string,
): ((email: string) => string) => {
  const { t } = useI18n()
  // A list of its own is needed because the name lookup writes its results back, while `addresses`
  // can only be read. A change of the addresses replaces the whole list, including names written
  // so far.
  const entries = shallowRef<readonly string[]>([])
  watch(
    addresses,
    current => {
      entries.value = current
    },
    { immediate: true },
  )
  useRecipientDisplayNames({
    lists: [entries],
    lookup: address => lookupRecipientDisplayName(address, []),
    write(list, named) {
      list.value = named
    },
  })
  // Keyed by the bare address, so an entry is found under the same key before and after a name has
  // been added to it.
  const names = computed(
    () => new Map(entries.value.map(entry => [bareAddressOf(entry), displayNameOf(entry)] as const)),
  )
  return email =>
    email === user() ? t('agent.qorcal.availability.you') : attendeeDisplayName(email, names.value.get(email))
}
