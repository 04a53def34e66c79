import {
  createRouter,
  createWebHashHistory,
  type LocationQueryRaw,
  type RouteRecordRaw,
  type Router,
  type RouterHistory,
} from 'vue-router'
import { bridge } from '#renderer/core/bridge.ts'
import { readAccountPreferences } from '#renderer/core/preferences/preferences.ts'
import type { LogoutReason } from '#shared/types/session.ts'

const routes: readonly RouteRecordRaw[] = [
  { path: '/', redirect: '/inbox' },
  { path: '/login', name: 'login', component: () => import('./login/login-screen.vue') },
  {
    path: '/inbox',
    name: 'inbox',
    component: () => import('./shell/main-shell.vue'),
    meta: { requiresAuth: true },
  },
]

export const createAppRouter = (history: RouterHistory = createWebHashHistory()): Router => {
  const router = createRouter({ history, routes })
  router.beforeEach(async ({ meta, fullPath }) => {
    const { auth } = bridge()
    if (!meta.requiresAuth || !auth || (await auth.getSession())) return true
    const reason = await auth.consumeLogoutReason()
    return { name: 'login', query: { next: fullPath, ...reasonQuery(reason) } }
  })
  router.afterEach((to, from) => {
    // The window has asked at its start, perhaps for nobody or for somebody else.
    if (to.meta.requiresAuth && from.name === 'login') void readAccountPreferences()
  })
  return router
}

/** The login screen tells the user only of a session that has ended by itself. */
export const reasonQuery = (reason: LogoutReason | null): LocationQueryRaw =>
  reason === 'session_invalid' ? { reason } : {}
