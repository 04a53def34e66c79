// Who is signed in, as rail and settings show it. It belongs to one user: with the signed-in frame it goes.

import { computed, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { callMainPlain } from '#renderer/core/bridge.ts'
import type { PublicSession, UserCenterInfo } from '#shared/types/session.ts'
import { viriroroInitials } from './initials.ts'

export const useIdentity = () => {
  const { t } = useI18n()
  /** Undefined until the main process has told, null when nobody is signed in. */
  const session = shallowRef<PublicSession | null>()
  const info = shallowRef<UserCenterInfo>()

  /** What cannot be read now stays as it is. */
  const refresh = () => {
    void callMainPlain(main => main.auth?.getSession()).then(answer => {
      if (answer.success) session.value = answer.data
    })
    void callMainPlain(main => main.userCenter?.getInfo()).then(answer => {
      if (answer.success && answer.data) info.value = answer.data
    })
  }

  const label = computed(() => {
    if (session.value === undefined) return ''
    return session.value ? session.value.userName.trim() || session.value.email : t('common.notSignedIn')
  })
  const initials = computed(() => (session.value ? viriroroInitials(session.value) : ''))
  /** Unless the label is the address already. */
  const address = computed(() => {
    const email = session.value?.email
    return email === label.value ? undefined : email
  })
  const membership = computed(() => info.value && (info.value.membershipTiers.join(' + ') || t('nav.free')))
  /** For usage events. */
  const tier = computed(() => info.value && (info.value.membershipTiers.join('+').toLowerCase() || 'free'))

  return { label, initials, address, membership, tier, refresh }
}
