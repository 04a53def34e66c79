// What the login screen knows and does. The main process signs in through the browser; this asks it and listens.

import { onMounted, onUnmounted, ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRoute, useRouter } from 'vue-router'
import { bridge } from '#renderer/core/bridge.ts'
import {
  LOGIN_SUCCESS,
  type LoginEndpointDescription,
  type LoginEntryMode,
  type LoginRequest,
  type LoginStatusEvent,
} from '#shared/types/session.ts'
import { DEFAULT_LOGIN_ENDPOINT_ID } from '../frame/login-endpoints.ts'

const COMPANY_ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
const FIRST_ROUTE = '/inbox'

export const useSignIn = () => {
  const { t } = useI18n()
  const route = useRoute()
  const router = useRouter()
  const { auth } = bridge()

  const isBusy = ref(false)
  const isCancelling = ref(false)
  const status = ref('')
  /** The status tells why something did not work. */
  const hasFailed = ref(false)
  /** No doors show before it is known. */
  const entryMode = ref<LoginEntryMode>()
  const endpoints = shallowRef<readonly LoginEndpointDescription[]>([])
  const currentEndpointId = ref(DEFAULT_LOGIN_ENDPOINT_ID)
  const isSwitching = ref(false)

  const clearStatus = () => {
    status.value = ''
    hasFailed.value = false
  }
  const fail = (reason: string) => {
    status.value = reason
    hasFailed.value = true
  }

  const enter = async () => {
    // The answer and the last status event both come here, and the first of them leaves the screen.
    if (route.name !== 'login') return
    const { next } = route.query
    await router.replace(typeof next === 'string' ? next : FIRST_ROUTE)
  }
  const enterWithSession = async () => {
    if (await auth?.getSession()) await enter()
  }

  const loadEndpoints = async () => {
    const answer = await auth?.getLoginEndpoints().catch(() => undefined)
    endpoints.value = answer?.success ? answer.data.endpoints : []
    currentEndpointId.value = answer?.success ? answer.data.currentId : DEFAULT_LOGIN_ENDPOINT_ID
  }

  let lastQuestion = 0
  const loadEntryMode = async () => {
    const question = ++lastQuestion
    const answer = await auth?.getLoginEntryMode().catch(() => undefined)
    // It may be that of the endpoint before.
    if (question === lastQuestion) entryMode.value = answer?.success ? answer.data : 'legacy'
  }

  const selectEndpoint = async (id: string) => {
    if (!auth || id === currentEndpointId.value || isSwitching.value || isBusy.value) return
    isSwitching.value = true
    clearStatus()
    try {
      const answer = await auth.setLoginEndpoint(id)
      if (!answer.success) {
        fail(t('auth.loginFailed', { msg: answer.error }))
        return
      }
      currentEndpointId.value = id
      entryMode.value = undefined
      await loadEntryMode()
      await enterWithSession()
    } catch {
      fail(t('auth.loginFailed', { msg: 'ipc_error' }))
    } finally {
      isSwitching.value = false
    }
  }

  const signIn = async (request: LoginRequest) => {
    if (!auth || isBusy.value) return
    isBusy.value = true
    clearStatus()
    try {
      const { success, cancelled } = await auth.login(request)
      if (success) await enter()
      else hasFailed.value = !cancelled
    } catch {
      fail(t('auth.loginFailed', { msg: 'ipc_error' }))
    } finally {
      isBusy.value = false
      isCancelling.value = false
    }
  }

  const signInWithCompany = async (address: string) => {
    const email = address.trim()
    if (COMPANY_ADDRESS.test(email)) await signIn({ provider: 'sso', email })
    else fail(t('auth.invalidEmail'))
  }

  const cancelSignIn = async () => {
    if (!isBusy.value || isCancelling.value) return
    isCancelling.value = true
    const answer = await auth?.cancelLogin().catch(() => undefined)
    // Otherwise the sign-in ends, and that clears it.
    if (!answer?.success) isCancelling.value = false
  }

  const showStatus = ({ key, params = {}, fallback }: LoginStatusEvent) => {
    hasFailed.value = false
    if (key === LOGIN_SUCCESS) {
      status.value = t('auth.signedIn')
      void enter()
      return
    }
    const text = t(key, params)
    status.value = text && text !== key ? text : fallback || key
  }

  const subscriptions = [
    auth?.onLoginStatus(showStatus),
    auth?.onLoginEndpointChanged(() => void Promise.all([loadEndpoints(), loadEntryMode()])),
  ]
  onUnmounted(() => {
    for (const end of subscriptions) end?.()
  })

  onMounted(async () => {
    const { reason, ...query } = route.query
    if (reason === 'session_invalid') {
      status.value = t('auth.sessionInvalidatedNotice')
      await router.replace({ query })
    }
    void loadEntryMode()
    void loadEndpoints()
    await enterWithSession()
  })

  return {
    ...{ isBusy, isCancelling, status, hasFailed, entryMode, endpoints, currentEndpointId, isSwitching },
    ...{ selectEndpoint, signIn, signInWithCompany, cancelSignIn },
  }
}
