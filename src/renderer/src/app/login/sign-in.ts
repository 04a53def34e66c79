// State and actions of the login screen. The main process signs in through the browser; this starts it and listens.

import { useEventListener } from '@vueuse/core'
import { onMounted, ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRoute, useRouter } from 'vue-router'
import { DEFAULT_LOGIN_ENDPOINT_ID } from '#renderer/composables/login-endpoints.ts'
import { callMain, callMainPlain, IPC_ERROR, listenToMain } from '#renderer/core/bridge.ts'
import {
  LOGIN_SUCCESS,
  type LoginEndpointDescription,
  type LoginEntryMode,
  type LoginRequest,
  type LoginStatusEvent,
} from '#shared/types/session.ts'

const COMPANY_ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
const FIRST_ROUTE = '/inbox'

export const useSignIn = () => {
  const { t } = useI18n()
  const route = useRoute()
  const router = useRouter()

  const isBusy = ref(false)
  const isCancelling = ref(false)
  const status = ref('')
  /** Whether the status tells of a failure. */
  const hasFailed = ref(false)
  /** Which sign-in options to show. Undefined until that is known; none show before. */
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
  const failWithCode = (code: string) => fail(t('auth.loginFailed', { msg: code }))

  const enter = async () => {
    // Both the answer and the last status event lead here, and the first of them leaves the screen.
    if (route.name !== 'login') return
    const { next } = route.query
    await router.replace(typeof next === 'string' ? next : FIRST_ROUTE)
  }
  const enterWithSession = async () => {
    const session = await callMainPlain(main => main.auth?.getSession())
    if (session.success && session.data) await enter()
  }

  const loadEndpoints = async () => {
    const answer = await callMain(main => main.auth?.getLoginEndpoints())
    endpoints.value = answer.success ? answer.data.endpoints : []
    currentEndpointId.value = answer.success ? answer.data.currentId : DEFAULT_LOGIN_ENDPOINT_ID
  }

  let lastRequest = 0
  const loadEntryMode = async () => {
    const request = ++lastRequest
    const answer = await callMain(main => main.auth?.getLoginEntryMode())
    // The answer may belong to the endpoint before.
    if (request === lastRequest) entryMode.value = answer.success ? answer.data : 'legacy'
  }

  const selectEndpoint = async (id: string) => {
    if (id === currentEndpointId.value || isSwitching.value || isBusy.value) return
    isSwitching.value = true
    clearStatus()
    try {
      const answer = await callMainPlain(main => main.auth?.setLoginEndpoint(id))
      if (!answer.success) return failWithCode(IPC_ERROR)
      if (!answer.data.success) return failWithCode(answer.data.error)
      currentEndpointId.value = id
      entryMode.value = undefined
      await loadEntryMode()
      await enterWithSession()
    } catch {
      // The screen behind the login did not load.
      failWithCode(IPC_ERROR)
    } finally {
      isSwitching.value = false
    }
  }

  const signIn = async (request: LoginRequest) => {
    if (isBusy.value) return
    isBusy.value = true
    clearStatus()
    try {
      const answer = await callMainPlain(main => main.auth?.login(request))
      if (!answer.success) failWithCode(IPC_ERROR)
      else if (answer.data.success) await enter()
      else hasFailed.value = !answer.data.cancelled
    } catch {
      // The screen behind the login did not load.
      failWithCode(IPC_ERROR)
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
    const answer = await callMain(main => main.auth?.cancelLogin())
    // After a success the sign-in ends, and that resets it.
    if (!answer.success) isCancelling.value = false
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

  listenToMain(main => main.auth?.onLoginStatus(showStatus))
  listenToMain(main =>
    main.auth?.onLoginEndpointChanged(() => void Promise.all([loadEndpoints(), loadEntryMode()])),
  )

  // Without a network, only what was last known could be offered.
  useEventListener('online', () => void loadEntryMode())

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
    isBusy,
    isCancelling,
    status,
    hasFailed,
    entryMode,
    endpoints,
    currentEndpointId,
    isSwitching,
    selectEndpoint,
    signIn,
    signInWithCompany,
    cancelSignIn,
  }
}
