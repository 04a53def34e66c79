// Who is signed in, as rail and settings show it. The state belongs to one user, and ends with the signed-in window.

import { computed, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { callMainPlain } from '#renderer/core/bridge.ts'
import type { PublicSession, UserCenterInfo } from '#shared/types/session.ts'
import { viriroroInitials } from './initials.ts'

export const useIdentity = () => {
  const { t } = useI18n()
  /** Undefined until the main process has answered, null when nobody is signed in. */
  const session = shallowRef<PublicSession | null>()
  const info = shallowRef<UserCenterInfo>()

  /** Reads everything again. What cannot be read now stays as it is. */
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
  /** The address, unless the label shows it already. */
  const address = computed(() => {
    const email = session.value?.email
    return email === label.value ? undefined : email
  })
  const membership = computed(() => info.value && (info.value.membershipTiers.join(' + ') || t('nav.free')))
  /** The membership as usage events name it. */
  const tier = computed(() => info.value && (info.value.membershipTiers.join('+').toLowerCase() || 'free'))

  return { label, initials, address, membership, tier, refresh }
}
