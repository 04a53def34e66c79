import {
  createRouter,
  createWebHashHistory,
  type LocationQueryRaw,
  type RouteRecordRaw,
  type Router,
  type RouterHistory,
} from 'vue-router'
import { updateStoredUser } from '#renderer/calendar/stored-values.ts'
import { callMainPlain, IPC_UNAVAILABLE } from '#renderer/core/bridge.ts'
import { loadPart } from '#renderer/core/load-part.ts'
import { readAccountPreferences } from '#renderer/core/preferences/preferences.ts'
import { readUserId } from '#renderer/mail/first-reads.ts'
import type { LogoutReason } from '#shared/types/session.ts'
import { loadScreen, SCREENS } from './shell/screens.ts'

const loadShell = () => loadPart(() => import('./shell/main-shell.vue'))
const loadLogin = () => loadPart(() => import('./login/login-screen.vue'))

const routes: readonly RouteRecordRaw[] = [
  { path: '/', redirect: '/inbox' },
  { path: '/login', name: 'login', component: loadLogin },
  { path: '/inbox', name: 'inbox', component: loadShell, meta: { requiresAuth: true } },
]

/**
 * Loads the inbox and the window around it together, since most starts end there. Loaded on demand, each part would
 * wait for the one before.
 */
export const preloadInbox = (): void => void Promise.allSettled([loadShell(), loadScreen(SCREENS.mail)])

export const createAppRouter = (history: RouterHistory = createWebHashHistory()): Router => {
  const router = createRouter({ history, routes })
  router.beforeEach(async ({ meta, fullPath }) => {
    if (!meta.requiresAuth || (await mayEnter())) return true
    const answer = await callMainPlain(main => main.auth?.consumeLogoutReason())
    const reason = answer.success ? answer.data : null
    return { name: 'login', query: { next: fullPath, ...reasonQuery(reason) } }
  })
  router.beforeEach(async (to, from) => {
    if (to.meta.requiresAuth && from.name === 'login') updateStoredUser(await readUserId())
  })
  router.afterEach((to, from) => {
    // The preferences that were read at the start may belong to nobody, or to another user.
    if (to.meta.requiresAuth && from.name === 'login') void readAccountPreferences()
  })
  return router
}

/**
 * Whether the user may see the inbox. A page without a main process has no sign-in. A session that cannot be read fails
 * the navigation.
 */
const mayEnter = async (): Promise<boolean> => {
  const session = await callMainPlain(main => main.auth?.getSession())
  if (session.success) return Boolean(session.data)
  if (session.error.code === IPC_UNAVAILABLE) return true
  throw new Error(session.error.message)
}

/** Returns the query for the login screen, which tells the user only of a session that has ended by itself. */
export const reasonQuery = (reason: LogoutReason | null): LocationQueryRaw =>
  reason === 'session_invalid' ? { reason } : {}
