// Who is signed in, with plan and credits. The settings keep this while they are closed, and read it again each time
// they open.

import { computed, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { useIdentity } from '#renderer/composables/identity.ts'
import { resolveLoginEndpointName } from '#renderer/composables/login-endpoints.ts'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMainPlain, listenToMain, readFromMain } from '#renderer/core/bridge.ts'
import type { CreditSummary, LoginEndpointDescription } from '#shared/types/session.ts'

export const useOwnIdentity = () => {
  const { t } = useI18n()
  const { refresh, ...identity } = useIdentity()
  const credits = shallowRef<CreditSummary | null>(null)

  const endpoint = shallowRef<LoginEndpointDescription | null>(null)
  const loadLoginEndpoint = async (): Promise<void> => {
    const answer = await callMainPlain(main => main.auth?.getLoginEndpoint())
    endpoint.value = answer.success ? answer.data : null
  }
  void loadLoginEndpoint()
  listenToMain(main =>
    main.auth?.onLoginEndpointChanged(changed => {
      endpoint.value = changed
    }),
  )
  const platform = readFromMain(main => main.platform)

  /** Reads everything again. What cannot be read now stays as it is. */
  const refreshIdentity = (): void => {
    refresh()
    void callMainPlain(main => main.userCenter?.getCredits()).then(answer => {
      if (answer.success && answer.data) credits.value = answer.data
    })
  }
  whenServersAnswerAgain(() => credits.value || refreshIdentity())

  return {
    ...identity,
    credits,
    /** The name of the backend where the user is signed in. Empty while it is unknown. */
    endpointName: computed(() => endpoint.value && resolveLoginEndpointName(endpoint.value, t, platform)),
    refreshIdentity,
  }
}

export type OwnIdentity = ReturnType<typeof useOwnIdentity>
