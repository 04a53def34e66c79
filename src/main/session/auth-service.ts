import { EventEmitter } from 'node:events'
import { bindContext } from '#shared/bind-context.ts'
import type { LoginEndpointSwitch, LoginEntryMode } from '#shared/types/session.ts'
import type { AuthCollaborators, AuthContext, AuthEvent, Session } from './auth-context.ts'
import { revalidateSession } from './session-check.ts'
import {
  isProviderEnabled,
  startLogin,
  startLoginViaSelect,
  startLoginWithSso,
} from './sign-in/browser-sign-in.ts'
import { cancelLogin, noAttemptYet } from './sign-in/sign-in-attempt.ts'
import { handleCallback } from './sign-in/sign-in-callback.ts'
import { resolveLoginEntryMode, startRequestedLogin } from './sign-in/sign-in-requests.ts'
import { signOut } from './sign-out.ts'
import { openSlots, switchEndpoint } from './stored/endpoint-switch.ts'
import { restoreLateSession, restoreSession } from './stored/session-restore.ts'

export type AuthService = ReturnType<typeof createAuthService>

/** The one owner of the user's sign-in to the backend. */
export const createAuthService = (collaborators: AuthCollaborators) => {
  const events = new EventEmitter<AuthEvent>()
  const context: AuthContext = {
    ...collaborators,
    events,
    session: undefined,
    slots: openSlots(collaborators),
    attempt: noAttemptYet(),
    signOut: undefined,
    isAskingAboutForeignSignIn: false,
  }

  return Object.assign(events, {
    /** The record itself: a later check with the backend changes it in place. */
    getSession: (): Session | null => context.session ?? null,
    getSessionId: (): string | null => context.session?.sessionId ?? null,
    isLoggedIn: (): boolean => context.session !== undefined,

    ...bindContext(context, {
      /** Once, at the start of the application, when the keychain is ready. */
      loadSession: restoreSession,
      revalidateAsync: revalidateSession,
      isProviderEnabled,
      /** In the way that serves what the sign-in screen asks for. */
      login: startRequestedLogin,
      startLogin,
      startLoginViaSelect,
      startLoginWithSso,
      cancelLogin,
      /** Takes what the browser hands back. */
      handleCallback,
    }),

    restoreLateSession(): void {
      // A sign-out takes care of the files itself.
      if (!context.signOut) restoreLateSession(context)
    },
    logout(): Promise<void> {
      context.signOut ??= signOut(context).finally(() => {
        context.signOut = undefined
      })
      return context.signOut
    },
    switchLoginEndpoint: async (endpointId: string): Promise<LoginEndpointSwitch> =>
      switchEndpoint(context, endpointId),
    /** "sso" where only companies sign in, "select" for the backend's page to pick from. */
    getLoginEntryMode: async (): Promise<LoginEntryMode> =>
      isProviderEnabled(context, 'sso') ? 'sso' : resolveLoginEntryMode(context),
  })
}
